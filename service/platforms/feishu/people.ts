/** The colleagues whom every app of the company can find. */
export const people = [
  { id: 'ou_mara', name: 'Mara Lindqvist', email: 'mara@example.com', mobile: '+8613800001001' },
  { id: 'ou_ana', name: 'Ana Duarte', email: 'ana@example.com', mobile: '+8613800001002' },
];

/** Numbers of the country may come without its code. */
const isNumberOf = (mobile: string, given: string) => mobile === given || mobile === `+86${given}`;

export const personBy = ({ email, mobile }: { email?: string; mobile?: string }) =>
  people.find((person) => person.email === email || (mobile !== undefined && isNumberOf(person.mobile, mobile)));
