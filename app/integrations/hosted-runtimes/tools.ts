import type { Tool } from '../../lib/contracts/runtimes/installation.js';
import { toolFields } from '../../lib/host/runtimes/protocol/proofs.js';

export const parametersOf = (tool: Tool) => ({
  type: 'object',
  required: ['action'],
  additionalProperties: false,
  properties: Object.fromEntries(toolFields[tool].map((field) => [field, { type: 'string', maxLength: 2048 }])),
});
