/** Why nothing was linked or unlinked. From the code alone an agent would advise its user to unlink, which is for good. */
export function refusalReason(action: 'bind' | 'disable', code: string): string | undefined {
  switch (code) {
    case 'artifact_binding_conflict':
      return action === 'bind'
        ? "another conversation linked this artifact first, so it can't be linked here. Don't suggest to unlink it there: that is for good, and doesn't free it for another conversation. Only if this very conversation had linked it before, try again in a minute"
        : 'this conversation has no link to this artifact on this computer, so there is nothing to end';
    case 'artifact_binding_disabled':
    case 'relationship_deleted':
      return 'this artifact was unlinked for good: no conversation on this computer can link it any more';
    default:
      return undefined;
  }
}
