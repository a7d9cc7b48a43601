import { toolDescription, toolProperties } from './binding.js';

/** Everything that agents are told here, except for the rules themselves, which are the user's. */

export const toolSources = [
  {
    name: 'tavirn_origin',
    tool: 'origin',
    purpose: 'Links what you made in this conversation to it, so that feedback on it comes back here.',
    required: ['action'],
  },
  {
    name: 'tavirn_reply',
    tool: 'reply',
    purpose: 'Records your answers to feedback that Tavirn delivered.',
    required: ['action', 'batch_id'],
  },
] as const;

/** As a tool server lists them. */
export const tools = toolSources.map(({ name, tool, purpose, required }) => ({
  name,
  description: toolDescription(tool, purpose),
  inputSchema: { type: 'object', additionalProperties: false, required, properties: toolProperties(tool) },
}));

/** A conversation keeps what it was told, so it hears of every change. */
export const rulesMessage = (text: string) =>
  text
    ? `The user's rules for work with Tavirn. They replace earlier ones.\n\n${text}`
    : 'The user has no rules for work with Tavirn any more.';
