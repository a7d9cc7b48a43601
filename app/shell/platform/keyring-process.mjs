// Runs beside the application, because the keyring may keep whoever asks it waiting for the user.
// Argument: the entry's name. Standard input: a secret to store, or nothing to read. Answers with the stored secret.
import { readFileSync } from 'node:fs';
import { Entry } from '@napi-rs/keyring';

// The kernel's own keyring, the package's second choice, forgets everything at a restart.
const entry = new Entry('Tavirn', process.argv[2], { linux: { store: 'secret-service' } });
const secret = readFileSync(0, 'utf8');
if (secret) entry.setSecret(Buffer.from(secret, 'base64'));
const stored = entry.getSecret();
process.stdout.write(JSON.stringify({ secret: stored && Buffer.from(stored).toString('base64') }));
