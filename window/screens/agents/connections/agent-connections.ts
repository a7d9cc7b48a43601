/*
 * Holds the state behind an agent's connection list and turns user actions into requests. Commands
 * run one at a time through `command`; when one succeeds, `follow` changes the rows locally and
 * then reads the status and the list in the background. Reads also follow changes in the status,
 * except during an installation. Drawer and wizard share the rows and the busy flag, and `manage`
 * leads from the wizard to the drawer. Answers that were overtaken by a later change, scan or
 * login are recognised by counters and ignored.
 */
import { computed, nextTick, ref, shallowRef, watch } from 'vue';
import type {
  ConnectionAction,
  ConnectionAnswers,
  ConnectionRow,
} from '../../../../app/lib/contracts/runtimes/connections.js';
import { createJoinedRead } from '../../../foundation/reads/joined-read.js';
import type { Store } from '../../../foundation/store.js';
import { useVisiblePageRefresh } from '../../../foundation/visible-page-refresh.js';
import { useConnectionCheck } from './connection-check.js';
import { connectionError, connectionName } from './names.js';
import { addingText, closedWizard, selectedCandidate, wizardStep, type WizardEvent } from './wizard.js';

/** The connections of one agent, the wizard that adds one and the drawer that shows one. */
export function useAgentConnections(runtime: string, { api, state, pollStatus, announce, generation }: Store) {
  const rows = shallowRef<readonly ConnectionRow[]>();
  const readError = ref('');
  /** Stays until the user has seen it: the next read may come at once. */
  const switchError = ref('');
  /** One command at a time. */
  const busy = ref(false);
  // Taken once at setup and compared when a command ends, which may be after another login.
  const login = generation();
  /** Nobody hears what became of another account's connection. */
  const say = (text: string) => login === generation() && announce(text);
  const ask = <Action extends ConnectionAction>(
    action: Action,
    fields: object = {},
  ): Promise<ConnectionAnswers[Action]> => api.api('/api/v1/runtimes', { runtime, action, ...fields });

  /** Meanwhile every read is refused, also of other agents. The next one comes at the end. */
  const installing = computed(() => Boolean(state.status.integrationOperation?.running));
  watch(installing, () => (readError.value = ''));

  // Counts local changes. A list request that began at 4 and returns at 5 is thrown away, or it
  // could put back a row that was just deleted; the read started by `follow` brings the current
  // rows.
  let changes = 0;
  const list = createJoinedRead({
    // Whoever signs in anew gets a new component.
    generation: () => 0,
    async pass() {
      const begun = changes;
      try {
        const answer = await ask('list');
        // It may not know yet what was changed meanwhile.
        if (begun !== changes) return;
        rows.value = answer;
        readError.value = '';
      } catch (error) {
        readError.value = installing.value ? '' : connectionError(error);
      }
    },
  });
  const readList = () => list.request(true);
  const find = (id: string) => rows.value?.find(({ connectionId }) => connectionId === id);

  /** What was changed stands. The reads that follow hold nobody up, and may fail. */
  function follow(id = '', change?: (row: ConnectionRow) => ConnectionRow[]) {
    // Raised even without a local change, so that a list already on its way is not taken for the
    // state after the command.
    changes += 1;
    // `change` returns the rows that replace the one with this id: an empty array removes it. Rows
    // that were never read stay undefined.
    if (change) rows.value = rows.value?.flatMap((row) => (row.connectionId === id ? change(row) : [row]));
    void pollStatus()
      .catch(() => {})
      .then(readList);
  }

  const requestList = useVisiblePageRefresh('agents', readList, { concerned: () => false, wanted: () => !busy.value });
  const refresh = () => installing.value || requestList();
  // A watcher runs when the value of its getter changes. The new array differs each time, so each
  // counted status read leads to a refresh; the string for OpenClaw differs only if one of the
  // listed fields does.
  watch(() => {
    // The computer's own connections may have changed without a word in the status.
    if (runtime !== 'openclaw') return [installing.value, state.statusReads, state.status.runtimes];
    const { integration, openClawPaused } = state.status;
    return JSON.stringify([
      installing.value,
      integration?.installed,
      integration?.connectionRemoved,
      integration?.connectionName,
      integration?.verified,
      integration?.enabled,
      integration?.activationPending,
      integration?.reloadRequired,
      integration?.error,
      openClawPaused,
    ]);
  }, refresh);
  // The watcher does not run at setup, so the first read is requested here.
  refresh();

  // Gives undefined when the command failed and also when another one was running; in the latter
  // case `failed` is not called and nothing is sent.
  async function command<Answer>(task: () => Promise<Answer>, failed: (text: string) => void) {
    if (busy.value) return undefined;
    busy.value = true;
    try {
      return await task();
    } catch (error) {
      failed(connectionError(error));
      return undefined;
    } finally {
      busy.value = false;
    }
  }

  /* The drawer. */

  const openId = ref('');
  const nameText = ref('');
  const nameError = ref('');
  const deleting = ref(false);
  const deleteError = ref('');
  // Looked up by id in the current rows, so the drawer follows each new list and has no connection
  // once the row is gone.
  const connection = computed(() => find(openId.value));
  const shownName = computed(() => (connection.value ? connectionName(connection.value, runtime) : ''));
  const check = useConnectionCheck({ ask, connection, readList });
  const showError = (text: string) => check.send({ type: 'failed', error: text });

  function open(id: string) {
    openId.value = id;
    // Must come after `openId`, from which `shownName` is computed.
    nameText.value = shownName.value;
    nameError.value = '';
    deleting.value = false;
    check.open();
  }

  function close() {
    if (busy.value) return;
    check.leave();
    openId.value = '';
  }

  const canRename = computed(() => nameText.value.trim() !== '' && nameText.value.trim() !== shownName.value);
  const rename = () =>
    command(
      async () => {
        if (!canRename.value) return;
        nameError.value = '';
        await ask('rename', { connectionId: openId.value, name: nameText.value });
        say('连接名称已保存。');
        // For " Review " the request carries the text as typed, while the row and then the field
        // show "Review" without waiting for a read.
        follow(openId.value, (row) => [{ ...row, name: nameText.value.trim() }]);
        nameText.value = shownName.value;
      },
      (text) => (nameError.value = text),
    );

  const remove = () =>
    command(
      async () => {
        deleteError.value = '';
        // Kept aside because `openId` is emptied before the row is removed.
        const id = openId.value;
        await ask('remove-connection', { connectionId: id });
        deleting.value = false;
        check.drop(id);
        openId.value = '';
        follow(id, () => []);
      },
      (text) => (deleteError.value = text),
    );

  const repair = () =>
    command(async () => {
      const id = openId.value;
      check.drop(id);
      const answer = await ask('repair-connection', { connectionId: id });
      follow();
      if (runtime === 'hermes') say('插件已安装，请重新打开 Hermes。');
      const { reloadRequired, activationPending, reloadIssue } = answer ?? {};
      // Not awaited, so the command ends and frees `busy` while the check is still starting.
      if (!reloadRequired && !activationPending) return void check.start();
      const waiting = activationPending ? 'openclaw_plugin_enable_unconfirmed' : 'openclaw_plugin_reload_required';
      // A specific reason wins over the general text. With `reloadRequired` and a `reloadIssue`
      // that says OpenClaw is busy, the user reads the latter.
      check.send({ type: 'failed', error: reloadIssue || waiting });
    }, showError);

  /* The wizard. */

  const wizard = shallowRef(closedWizard);
  const send = (event: WizardEvent) => void (wizard.value = wizardStep(wizard.value, event));
  let scans = 0;

  async function scan() {
    // Each scan takes the next number and may report only while it is the latest. Closing the
    // wizard raises the number too, so a late answer cannot open it again.
    const own = (scans += 1);
    send({ type: 'scan' });
    try {
      const candidates = await ask('scan');
      if (own === scans) send({ type: 'found', candidates });
    } catch (error) {
      if (own === scans) send({ type: 'failed', error: connectionError(error) });
    }
  }

  function closeWizard() {
    if (busy.value) return;
    scans += 1;
    send({ type: 'close' });
  }

  async function add() {
    const candidate = selectedCandidate(wizard.value);
    if (!candidate) return;
    const answer = await command(
      async () => {
        const progress = addingText(runtime, candidate, Boolean(state.status.integration?.installed));
        send({ type: 'adding', progress });
        const added = await ask('add', { candidateId: candidate.id });
        const isSetUp = ({ error }: ConnectionRow) => error !== 'runtime_connection_setup_required';
        // Adding the connection again settles its missing setup, so that error is cleared at once;
        // otherwise it would block the check until the next list. Other errors stay.
        follow(added.connectionId, (row) => [isSetUp(row) ? row : { ...row, error: '' }]);
        return added;
      },
      (error) => send({ type: 'failed', error }),
    );
    if (!answer) return;
    if (answer.existing) await manage(answer.connectionId);
    else send({ type: 'added', connection: answer.connectionId });
  }

  async function manage(id: string) {
    closeWizard();
    // Lets the closed wizard leave the page before the drawer is opened.
    await nextTick();
    if (!find(id)) await readList();
    // The user may have gone on meanwhile.
    if (openId.value || wizard.value.step !== 'closed') return;
    if (find(id)) open(id);
    else switchError.value = readError.value || '无法读取已添加的连接，请刷新列表。';
  }

  return {
    rows,
    listError: computed(() => switchError.value || readError.value),
    busy,
    readAgain() {
      switchError.value = '';
      return readList();
    },
    toggle: (row: ConnectionRow, enabled: boolean) =>
      command(
        async () => {
          if (enabled === row.enabled) return;
          switchError.value = '';
          await ask('toggle-connection', { connectionId: row.connectionId, enabled });
          // Its prompt no longer counts, also when it is switched on again.
          if (!enabled) check.drop(row.connectionId);
          // Changes the row as it is now, not the one that was passed in, which may be older.
          follow(row.connectionId, (now) => [{ ...now, enabled }]);
        },
        (text) => (switchError.value = text),
      ),
    drawer: {
      connection,
      shownName,
      nameText,
      nameError,
      canRename,
      deleting,
      deleteError,
      check,
      open,
      close,
      rename,
      remove,
      repair,
    },
    wizard: { state: wizard, send, scan, close: closeWizard, add, manage },
  };
}

export type AgentConnections = ReturnType<typeof useAgentConnections>;
