import { BaseSequencer, type TestSpecification } from 'vitest/node';

/** These take longest, so they begin first. */
const long = ['deliveries', 'kills', 'bridge-crashes', 'package'].map((name) => `/test/whole/${name}.test.ts`);

/** The other files with real windows and processes go last: they are short, and leave room for each other. */
export default class Sequencer extends BaseSequencer {
  override async sort(files: TestSpecification[]): Promise<TestSpecification[]> {
    const place = ({ moduleId, project }: TestSpecification) => {
      const first = long.findIndex((name) => moduleId.endsWith(name));
      if (first >= 0) return first;
      return project.name === 'whole' ? long.length + 1 : long.length;
    };
    return (await super.sort(files)).sort((one, other) => place(one) - place(other));
  }
}
