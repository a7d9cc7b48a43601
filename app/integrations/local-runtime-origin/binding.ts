// A file of its own in every installation: the programs beside it, and an agent's settings, name it.
export * from '../../lib/host/runtimes/protocol/connection.js';
export * from '../../lib/host/runtimes/protocol/private-files.js';
export * from '../../lib/host/runtimes/protocol/proofs.js';
export * from '../../lib/host/runtimes/protocol/tool-words.js';
