import { mounted } from '../../../test/support/window/mounted.js';
import { testRequests, type RequestCase, type Step } from '../../../test/support/window/requests.js';
import { reminderTarget } from '../../../test/support/window/scripted/reminder-data.js';
import NotificationsView from './NotificationsView.vue';

const reminders = (enabled: boolean) => () =>
  mounted(NotificationsView, {
    prepare({ scripted }) {
      scripted.reminders.set({ enabled, targets: enabled ? [reminderTarget] : [] });
    },
  });

const choose =
  (name: string): Step =>
  ({ wrapper }) =>
    wrapper
      .findAll('[role=radio]')
      .find((card) => card.text().includes(name))!
      .trigger('click');
const submit: Step = ({ wrapper }) => wrapper.get('form').trigger('submit');
const find: Step[] = [
  'Enable message notifications',
  ({ wrapper }) => wrapper.get('.lookup input').setValue('mara@example.com'),
  'Search',
];

const asks = (request: string, enabled: boolean, ...steps: Step[]): RequestCase => ({
  request,
  open: reminders(enabled),
  steps,
});

testRequests({
  'all there is': asks('"status"', true, ({ wrapper }) => void wrapper.vm.refresh()),
  'a person': asks('"lookup"', false, ...find),
  'a new target': asks('"save"', false, ...find, choose('member'), submit),
  'another style': asks('"policy"', true, choose('Concise'), submit),
  'no reminders': asks('"policy"', true, 'Enable message notifications'),
  'a test': asks('"test"', true, 'Send Test'),
  'no target': { ...asks('"remove"', true, 'Delete', 'Confirm Deletion'), again: ['Delete', 'Confirm Deletion'] },
});
