import { toolFields } from '../local-runtime-origin/binding.js';
import type { Tool } from '../../lib/contracts/runtimes/installation.js';

export const parametersOf = (tool: Tool) => ({
  type: 'object',
  required: ['action'],
  additionalProperties: false,
  properties: Object.fromEntries(toolFields[tool].map((field) => [field, { type: 'string', maxLength: 2048 }])),
});
