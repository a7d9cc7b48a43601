import type { AccountContexts } from '../lib/contracts/account.js';
import type { DomainContext } from '../lib/contracts/domain-context.js';
import { historyPartition } from '../lib/domain/account/account-scope.js';
import * as standIn from '../stand-ins/index.js';
import type { Locations } from './locations.js';

/** A fresh fence for one operation on the account's local stores. */
export function createDomainContexts(accounts: AccountContexts, places: Locations) {
  return (): DomainContext => {
    const { owner, revision, assertCurrent } = accounts.capture((profile) => profile);
    return {
      owner,
      statePath: places.statePath(owner),
      device: owner.deviceId,
      partition: historyPartition(owner),
      revision,
      senderActive: false,
      assertCurrent,
      fence: standIn.fenceDeletion,
    };
  };
}
