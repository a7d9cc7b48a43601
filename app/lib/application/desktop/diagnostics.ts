/*
 * Reads pages of the activity log for the window and exports either the whole log or a page shown
 * earlier. `read` leaves its result with `logPages` and returns a token, and an export of scope
 * `page` redeems that token, so the file holds what the user saw. Both capture the account epoch
 * and the login revision first and compare them again after reading; an export does so once more
 * after the dialog.
 */
import type { AccountService, LoginSession } from '../../contracts/account.js';
import type { LogExport, LogPage, LogQuery, LogRecord } from '../../contracts/desktop/diagnostics.js';
import { Failure } from '../../contracts/failure.js';
import type { DisplayLocale } from '../../contracts/profile.js';
import { diagnosticExportSummary, type ExportScope } from '../../domain/desktop/diagnostic-summary.js';
import { logDays, logLimit } from '../../host/activity-log.js';
import type { LogQueryResult } from '../../host/log-query.js';
import type { LogPages } from './log-pages.js';

interface Dependencies {
  account: Pick<AccountService, 'epoch' | 'clearing'>;
  loginSession: Pick<LoginSession, 'state'>;
  logPages: LogPages;
  storage: {
    /** Over the log of the current account, with its current secrets. */
    query(query: LogQuery): Promise<LogQueryResult>;
    write(path: string, text: string): Promise<void>;
  };
  environment: { version: string; platform: string; architecture: string };
  chooseFile(options: { defaultPath: string; message: string }): Promise<{ canceled: boolean; path?: string }>;
  displayLocale(): DisplayLocale;
}

const fileNames = { all: 'Tavirn-diagnostics.json', page: 'Tavirn-current-page.ndjson' };

/** Shows the activity log to the window and saves it where the user wants. */
export function createDiagnosticsService(deps: Dependencies) {
  const { account, loginSession, logPages, storage } = deps;

  /** The check that the log still belongs to whoever asked for it. */
  const captureOwner = () => {
    const [epoch, revision] = [account.epoch, loginSession.state.revision];
    const assertCurrent = () => {
      const moved = account.epoch !== epoch || loginSession.state.revision !== revision;
      // While the account is being cleared the log is refused even if neither number has moved. A
      // login revision going from 4 to 5 is enough to refuse it too.
      if (account.clearing || moved) throw new Failure('log_page_expired');
    };
    return { revision, assertCurrent };
  };

  const wholeLog = async () => {
    const { data, total } = await storage.query({});
    // `data` holds one JSON record per line. Without any data there is nothing to split, and
    // parsing a blank line would throw, hence the empty list.
    const document = {
      version: 1,
      application: deps.environment.version,
      platform: deps.environment.platform,
      architecture: deps.environment.architecture,
      retention: { days: logDays, maxBytes: logLimit },
      recordCount: total,
      logs: data ? data.split('\n').map((line) => JSON.parse(line) as LogRecord) : [],
    };
    return { text: JSON.stringify(document, null, 2), total };
  };

  const shownPage = (token: unknown, revision: number) => {
    const page = logPages.read(token, revision);
    // A token that yields no page for this revision gets the same failure as a changed owner.
    if (!page) throw new Failure('log_page_expired');
    return { text: page.data, total: page.total };
  };

  return {
    async read(query: LogQuery = {}): Promise<LogPage> {
      const owner = captureOwner();
      const result = await storage.query(query);
      owner.assertCurrent();
      const { items, total, pageBytes, bytes } = result;
      return { items, total, pageBytes, bytes, pageToken: logPages.remember(result, owner.revision) };
    },

    async export({ scope = 'all', pageToken }: { scope?: ExportScope; pageToken?: string } = {}): Promise<LogExport> {
      // Also checked at run time, before anything is read or a dialog opens, since a cast gets
      // past the type.
      if (scope !== 'all' && scope !== 'page') throw new Failure('invalid_log_query');
      const owner = captureOwner();
      const { text, total } = scope === 'all' ? await wholeLog() : shownPage(pageToken, owner.revision);
      owner.assertCurrent();
      // The text is complete before the dialog opens, so the size announced there is the size
      // written, whatever is logged meanwhile.
      const bytes = Buffer.byteLength(text);
      const { canceled, path } = await deps.chooseFile({
        defaultPath: fileNames[scope],
        message: diagnosticExportSummary(scope, total, bytes, deps.displayLocale()),
      });
      if (canceled || !path) return { canceled: true };
      // The dialog can stay open for long. Without this check, a log read for one account could be
      // saved after another has taken its place.
      owner.assertCurrent();
      await storage.write(path, text);
      return { ok: true, bytes };
    },
  };
}
