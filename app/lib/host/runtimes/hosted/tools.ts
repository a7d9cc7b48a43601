import type { Tool } from '../../../contracts/runtimes/installation.js';
import { toolFields } from '../protocol/proofs.js';

export const parametersOf = (tool: Tool) => ({
  type: 'object',
  required: ['action'],
  additionalProperties: false,
  properties: Object.fromEntries(toolFields[tool].map((field) => [field, { type: 'string', maxLength: 2048 }])),
});
