import { atomicJSON } from '../../app/lib/host/files.js';
import { readJSON } from './files.js';
import { obligingAgent, type Scenario } from './script.js';

/** What an agent to develop and test against is made from. */
export interface AgentOptions {
  /** The home folder of the agents. What is there already stays. */
  home: string;
  /** The built program. */
  program: string;
  /** The address of the local service, which stands for the platforms. */
  service: string;
}

/** What a scripted agent knows besides its settings, in a file that only such an agent has. */
export interface Reference {
  service: string;
  script: Scenario[];
  /** The command that follows the script, for an agent that can't itself. */
  follower?: string[];
  /** The release that it claims to be. */
  version?: string;
}

/** Writes it, but leaves the script that is there already. */
export async function prepareReference(file: string, given: Omit<Reference, 'script'>) {
  const change = (next: Partial<Reference>) => atomicJSON(file, { ...readJSON<Reference>(file), ...next });
  await change({ script: readJSON<Reference>(file)?.script ?? obligingAgent, ...given });
  return {
    setScript: (script: Scenario[]) => change({ script }),
    /** As after an update of the program. */
    setVersion: (version: string) => change({ version }),
  };
}
