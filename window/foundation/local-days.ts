const day = 86_400_000;

/**
 * Calendar days as the queries take them: they read a date as midnight in UTC and add a day to `to`.
 * Where the local day begins at another time, they get that time.
 */
export function localDays({ from, to }: { from: string; to: string }) {
  return {
    from: from && precise(from, midnight(from)),
    // The last day may have 23 or 25 hours.
    to: to && precise(to, midnight(to, 1) - day),
  };
}

function midnight(date: string, later = 0): number {
  const [year, month, number] = date.split('-').map(Number) as [number, number, number];
  return new Date(year, month - 1, number + later).getTime();
}

const precise = (date: string, time: number) => (time === Date.parse(date) ? date : new Date(time).toISOString());
