import js from '@eslint/js';
import vue from 'eslint-plugin-vue';
import globals from 'globals';
import ts from 'typescript-eslint';

/** Imports point inwards: domain ← repositories, clients, host ← application ← composition root. */
const layers = [
  layer('app/lib/domain', ['application', 'repositories', 'clients', 'host', 'infrastructure', 'storage-migrations']),
  layer('app/lib/contracts', ['application', 'repositories', 'clients', 'host', 'infrastructure', 'domain']),
  layer('app/lib/data-contracts', ['application', 'repositories', 'clients', 'host', 'infrastructure']),
  layer('app/lib/infrastructure', ['application', 'repositories', 'clients', 'host']),
  layer('app/lib/repositories', ['application', 'clients']),
  layer('app/lib/clients', ['application', 'repositories']),
  layer('app/lib/host', ['application', 'repositories', 'clients']),
  // The Bridge is a program of its own, and the application's services are not its.
  layer('bridge', ['application', 'composition', 'stand-ins', 'shell', 'window', 'service']),
];

function layer(folder, above) {
  return {
    files: [`${folder}/**/*.ts`],
    ignores: ['**/*.test.ts'],
    rules: {
      'no-restricted-imports': [
        'error',
        {
          patterns: [
            {
              regex: `(^|/)(${above.join('|')})/`,
              message: 'Imports point inwards: hand this in as a dependency.',
            },
          ],
        },
      ],
    },
  };
}

export default ts.config(
  { ignores: ['bin/', 'dist/', 'node_modules/', '.bench/', '.local/', '.setup/', 'test-results/'] },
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
    files: ['window/**/*.ts', 'window/**/*.vue'],
    ignores: ['**/*.test.ts'],
    rules: {
      'no-restricted-imports': [
        'error',
        {
          patterns: [
            {
              regex: '(^|/)(application|repositories|clients|host|infrastructure|storage-migrations|shell)/|^node:',
              message: 'The window takes types and pure functions only.',
              allowTypeImports: true,
            },
          ],
        },
      ],
    },
  },
  { files: ['**/*.js', '**/*.mjs'], ...ts.configs.disableTypeChecked },
  {
    files: ['**/*.test.ts', 'test/**/*.ts', 'bench/**/*.ts'],
    rules: { '@typescript-eslint/no-non-null-assertion': 'off' },
  },
);
