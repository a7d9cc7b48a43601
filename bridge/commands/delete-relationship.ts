import { Failure } from '../../app/lib/contracts/failure.js';
import { callOffBinding } from '../delivery/settlements.js';
import { alone } from './alone.js';

/** The partition is that of the device; bridge.json may be older than both. */
export async function command([binding = '', _device, partition = '']: string[], file: string): Promise<void> {
  if (!/^[0-9a-f]{32}$/.test(binding) || !/^[0-9a-f]{64}$/.test(partition)) {
    throw new Failure('invalid_bridge_arguments');
  }
  await alone(file, ({ ledger }) => callOffBinding(ledger, binding), partition);
}
