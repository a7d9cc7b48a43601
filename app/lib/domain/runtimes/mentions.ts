/**
 * Those who comment are strangers, and for agents some words in a message are more than words: "@file" puts that file
 * before the model, "/skill" and "$skill" make it follow that skill, "[@name](plugin://…)" turns to a plugin. What people
 * wrote is JSON, which says the same with an escape for the sign. Addresses and paths stay readable.
 */
export const withoutMentions = (json: string): string =>
  // The letter before a sign may belong to an escape such as "\n".
  json.replace(/(?<!(?<!\\)\w|\/)@|\$|(?<=^|[\s"]|\\[nrt])\//g, (sign) => `\\u00${sign.charCodeAt(0).toString(16)}`);
