/*
 * Builds the whole application from its parts and hands back the three ways to use it: start it,
 * end it after an unhandled failure, or sign in without a visible window. The parts need each
 * other in circles, so each receives the finished ones directly and the others as functions that
 * read a constant declared further down. Those functions work only after that constant has its
 * value, so a part may keep them while it is being composed but must not use them yet. Once all
 * parts exist, their request handlers are joined and given to the desktop, which also supplies
 * `start`.
 */
import { composeAccounts, type Accounts } from './composition/account.js';
import { composeArtifacts, type Artifacts } from './composition/artifacts.js';
import { composeCoordination, type Coordination } from './composition/coordination.js';
import { composeDesktop, type Desktop } from './composition/desktop.js';
import { composeGround } from './composition/ground.js';
import { processSurroundings } from './composition/ground/surroundings.js';
import { joined } from './composition/joined.js';
import { later } from './composition/later.js';
import { composeOpenClaw, type OpenClaw } from './composition/openclaw.js';
import { composeReception, type Reception } from './composition/reception.js';
import { composeRouter, type Router } from './composition/router.js';
import { composeRuntimes, type Runtimes } from './composition/runtimes.js';
import { composeSources, type Sources } from './composition/sources.js';
import { composeStorage, type Storage } from './composition/storage.js';
import type { Shell } from './shell/shell.js';

/**
 * The composition root. Each part says in its own file what it needs and what it gives. They are built in this order;
 * what a part calls of those after it stands in `later`.
 */
export function createApplication(shell: Shell, surroundings = processSurroundings()) {
  const ground = composeGround({
    shell,
    surroundings,
    ...later({ accounts: () => accounts, desktop: () => desktop }),
  });
  // The type is written out because functions above and below refer to these constants before they
  // are declared. Without it the compiler would have to infer the types in a circle.
  const accounts: Accounts = composeAccounts({
    ground,
    ...later({
      storage: () => storage,
      reception: () => reception,
      router: () => router,
      coordination: () => coordination,
      desktop: () => desktop,
    }),
  });
  const storage: Storage = composeStorage({
    ground,
    accounts,
    ...later({
      artifacts: () => artifacts,
      reception: () => reception,
      openclaw: () => openclaw,
      runtimes: () => runtimes,
      coordination: () => coordination,
      desktop: () => desktop,
    }),
  });
  const artifacts: Artifacts = composeArtifacts({
    ground,
    accounts,
    storage,
    ...later({
      reception: () => reception,
      openclaw: () => openclaw,
      sources: () => sources,
      router: () => router,
      coordination: () => coordination,
      desktop: () => desktop,
    }),
  });
  const reception: Reception = composeReception({
    ground,
    accounts,
    storage,
    ...later({
      openclaw: () => openclaw,
      sources: () => sources,
      runtimes: () => runtimes,
      router: () => router,
      coordination: () => coordination,
      desktop: () => desktop,
    }),
  });
  const openclaw: OpenClaw = composeOpenClaw({
    ground,
    accounts,
    artifacts,
    ...later({
      sources: () => sources,
      runtimes: () => runtimes,
      router: () => router,
      coordination: () => coordination,
    }),
  });
  const sources: Sources = composeSources({
    ground,
    accounts,
    storage,
    artifacts,
    reception,
    ...later({
      runtimes: () => runtimes,
      router: () => router,
      coordination: () => coordination,
      desktop: () => desktop,
    }),
  });
  const runtimes: Runtimes = composeRuntimes({
    ground,
    accounts,
    reception,
    openclaw,
    ...later({ coordination: () => coordination, desktop: () => desktop }),
  });
  const router: Router = composeRouter({
    ground,
    accounts,
    artifacts,
    reception,
    openclaw,
    sources,
    runtimes,
    ...later({ coordination: () => coordination, desktop: () => desktop }),
  });
  const coordination: Coordination = composeCoordination({
    ground,
    accounts,
    storage,
    artifacts,
    reception,
    openclaw,
    sources,
    runtimes,
    ...later({ desktop: () => desktop }),
  });
  // The last part gets no `later`, since all it uses exists by now. A new part that the desktop
  // needs directly has to be composed above this line.
  const desktop: Desktop = composeDesktop({
    ground,
    accounts,
    storage,
    reception,
    openclaw,
    sources,
    runtimes,
    coordination,
  });

  // A new part has to be added here too, or its requests never reach the window. `ground` is not
  // in the list.
  const parts = [accounts, storage, artifacts, reception, openclaw, sources, runtimes, router, coordination, desktop];
  // This runs before the function returns, so the handlers are in place before a caller can reach
  // `start`.
  desktop.answer(joined(...parts.map(({ requests }) => requests)));

  return {
    start: desktop.start,

    /** For a failure that nobody handled: notes it, lets running work end, and quits. */
    fail(error: unknown) {
      console.error(ground.clean(error instanceof Error ? error.stack : error));
      const noted = ground.log('desktop', 'desktop_unexpected_failure', { error: ground.clean(error) });
      // The log entry comes first and the quit follows whether writing it worked or not. `fail`
      // itself returns without waiting for either.
      void noted.catch(() => {}).finally(() => shell.app.quit());
    },

    /** For a window that nobody can see: the terminal gets the address that its button would open. */
    async signIn() {
      await desktop.started();
      // The order matters: `connected` says something reliable about the stored login only after
      // the check. A check that fails doesn't throw here; the account then counts as not connected
      // and the sign-in begins.
      await accounts.loginChecked();
      if (!accounts.session.state.connected) await accounts.officialLogin.execute();
    },
  };
}
