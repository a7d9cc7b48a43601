// Hands this start's arguments (standard input, as JSON) to the instance behind the socket. Ends with its answer.
import { readFileSync } from 'node:fs';
import { connect } from 'node:net';

const message = readFileSync(0);
const socket = connect({ path: process.argv[2], allowHalfOpen: true });
socket.on('connect', () => socket.end(message));
socket.on('data', (answer) => process.exit(Number(answer)));
socket.on('end', () => process.exit(1));
socket.on('error', () => process.exit(1));
