import { Failure } from '../../../app/lib/contracts/failure.js';

/** The answer of `read`, if it comes before `deadline` on the page's monotonic clock. The read itself runs on. */
export async function withReadDeadline<Answer>(deadline: number, read: () => Promise<Answer>): Promise<Answer> {
  const left = deadline - performance.now();
  if (left <= 0) throw new Failure('event_read_timeout');
  let timer: ReturnType<typeof setTimeout> | undefined;
  const timeout = new Promise<never>((_, reject) => {
    timer = setTimeout(() => reject(new Failure('event_read_timeout')), left);
  });
  try {
    return await Promise.race([read(), timeout]);
  } finally {
    clearTimeout(timer);
  }
}
