import { Failure } from '../../app/lib/contracts/failure.js';
import { isHex } from '../../app/lib/domain/ids.js';
import { callOffBinding } from '../delivery/settlements.js';
import { alone } from './alone.js';

/** The partition is that of the device; bridge.json may be older than both. */
export async function command([binding = '', _device, partition = '']: string[], file: string): Promise<void> {
  if (!isHex(binding, 32) || !isHex(partition, 64)) {
    throw new Failure('invalid_bridge_arguments');
  }
  await alone(file, ({ ledger }) => callOffBinding(ledger, binding), partition);
}
