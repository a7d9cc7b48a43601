import type { Tool } from '../../../contracts/runtimes/installation.js';
import { longestText, toolProperties } from '../protocol/tool-words.js';

export const parametersOf = (tool: Tool) => ({
  type: 'object',
  required: ['action'],
  additionalProperties: false,
  properties: Object.fromEntries(
    Object.entries(toolProperties(tool)).map(([field, about]) => [field, { ...about, maxLength: longestText }]),
  ),
});
