import js from '@eslint/js';
import vue from 'eslint-plugin-vue';
import globals from 'globals';
import ts from 'typescript-eslint';

/** Around app/lib: what joins its parts, what asks them, and the programs that live beside the application. */
const outside = ['composition', 'bridge', 'window-bridge', 'window', 'service'];
const inside = ['application', 'repositories', 'clients', 'host', 'infrastructure', 'storage-migrations'];

const readline = {
  regex: '^node:readline',
  message: 'From Node.js 24 on it also ends lines within the texts of JSON: take linesOf.',
};

/** Imports point inwards: domain ← repositories, clients, host ← application ← composition root. */
const layers = [
  layer('app/lib/domain', [...inside, 'shell', ...outside]),
  layer('app/lib/contracts', [...inside, 'domain', 'shell', ...outside]),
  layer('app/lib/data-contracts', [...inside, 'shell', ...outside]),
  layer('app/lib/infrastructure', ['application', 'repositories', 'clients', 'host', 'shell', ...outside]),
  layer('app/lib/storage-migrations', ['application', 'repositories', 'clients', 'host', 'shell', ...outside]),
  layer('app/lib/repositories', ['application', 'clients', 'shell', ...outside]),
  layer('app/lib/clients', ['application', 'repositories', 'shell', ...outside]),
  layer('app/lib/host', ['application', 'repositories', 'clients', ...outside]),
  layer('app/lib/application', outside),
  layer('app/window-bridge', [...inside, 'domain', 'composition', 'window', 'service']),
  layer('app/shell', ['application', 'repositories', 'clients', 'composition', 'window', 'service']),
  // These run inside the agents, with what little of the application they bring along.
  layer('app/integrations', ['application', 'repositories', 'clients', 'infrastructure', 'shell', ...outside]),
  // Programs of their own: the application's services are not theirs.
  layer('bridge', ['application', 'composition', 'shell', 'window', 'service']),
  layer('service', ['application', 'repositories', 'clients', 'composition', 'shell', 'window', 'bridge']),
  restrict(
    'window',
    `${folders([...inside, 'composition', 'shell', 'service'])}|^node:`,
    'The window takes types and pure functions only.',
  ),
];

function folders(names) {
  return `(^|/)(${names.join('|')})/`;
}

function layer(folder, above) {
  return restrict(folder, folders(above), 'Imports point inwards: hand this in as a dependency.');
}

function restrict(folder, regex, message) {
  return {
    files: [`${folder}/**/*.{ts,mjs,vue}`],
    ignores: ['**/*.test.ts'],
    rules: { 'no-restricted-imports': ['error', { patterns: [{ regex, message }, readline] }] },
  };
}

export default ts.config(
  { ignores: ['bin/', 'dist/', 'release/', 'node_modules/', '.bench/', '.local/', '.setup/', 'test-results/'] },
  js.configs.recommended,
  ...ts.configs.recommendedTypeChecked,
  ...vue.configs['flat/recommended'],
  {
    languageOptions: {
      globals: { ...globals.node, ...globals.browser },
      parserOptions: {
        projectService: { allowDefaultProject: ['*.js'] },
        tsconfigRootDir: import.meta.dirname,
        extraFileExtensions: ['.vue'],
        parser: ts.parser,
      },
    },
    rules: {
      '@typescript-eslint/no-explicit-any': 'off',
      '@typescript-eslint/no-unsafe-argument': 'off',
      '@typescript-eslint/no-unsafe-assignment': 'off',
      '@typescript-eslint/no-unsafe-call': 'off',
      '@typescript-eslint/no-unsafe-member-access': 'off',
      '@typescript-eslint/no-unsafe-return': 'off',
      '@typescript-eslint/require-await': 'off',
      '@typescript-eslint/no-unused-vars': ['error', { argsIgnorePattern: '^_', varsIgnorePattern: '^_' }],
      '@typescript-eslint/restrict-template-expressions': ['error', { allowNumber: true, allowBoolean: true }],
      // Services are records of functions; none of them uses `this`.
      '@typescript-eslint/unbound-method': 'off',
      'no-control-regex': 'off',
      'vue/multi-word-component-names': 'off',
      'vue/max-attributes-per-line': 'off',
      'vue/singleline-html-element-content-newline': 'off',
      'vue/html-self-closing': 'off',
      'vue/html-indent': 'off',
      'vue/html-closing-bracket-newline': 'off',
      'vue/multiline-html-element-content-newline': 'off',
      'vue/first-attribute-linebreak': 'off',
      'vue/require-default-prop': 'off',
    },
  },
  ...layers,
  {
    files: ['app/**', 'bridge/**', 'window/**'],
    rules: {
      'no-restricted-syntax': [
        'error',
        {
          selector:
            ':matches(ObjectExpression, ArrayExpression) > SpreadElement > :matches(ObjectExpression, ArrayExpression)',
          message: 'Write the members in their own place.',
        },
      ],
    },
  },
  { files: ['**/*.{js,mjs,cjs}'], ...ts.configs.disableTypeChecked },
  {
    files: ['**/*.test.ts', 'test/**/*.ts', 'bench/**/*.ts'],
    rules: { '@typescript-eslint/no-non-null-assertion': 'off' },
  },
);
