/*
 * Lists the requests that the collaboration screens send and hands them to testRequests. Each case
 * names a piece of the request, the view to mount and the steps that lead to the request. The
 * three openers mount the list, one round and the creation dialog.
 */
import { mounted } from '../../../test/support/window/mounted.js';
import { testRequests, type RequestCase, type Step } from '../../../test/support/window/requests.js';
import { roundID } from '../../../test/support/window/scripted/review-data.js';
import CollaborationDetail from './CollaborationDetail.vue';
import CollaborationsView from './CollaborationsView.vue';
import CreateCollaboration from './CreateCollaboration.vue';

const list = () => mounted(CollaborationsView, { prepare: ({ store }) => void (store.state.page = 'collaborations') });
const round = () => mounted(CollaborationDetail, { props: { round: roundID(1), focus: '' } });
const dialog = () => mounted(CreateCollaboration, { props: { conversation: { id: 'abcdef0123456789' } } });

/**
 * Emits the row's event directly, so these cases don't depend on how its menu opens.
 */
const act =
  (row: number, action: string): Step =>
  ({ wrapper }) =>
    void wrapper.findAllComponents({ name: 'RoundRow' })[row]!.vm.$emit('choose', action);
/**
 * Ending a round asks for confirmation first; this presses the button that goes through with it.
 */
const confirm: Step = () => document.querySelector<HTMLElement>('[role=dialog] .danger')!.click();
/**
 * Cancelable, so that the form's handler can prevent the browser's own submission.
 */
const submit: Step = () =>
  void document.querySelector('[role=dialog] form')!.dispatchEvent(new Event('submit', { cancelable: true }));
/**
 * The creation form needs a site before it is submitted, so this step comes before submit.
 */
const sites: Step = () => {
  const field = document.querySelector('textarea')!;
  field.value = 'garden.example';
  field.dispatchEvent(new Event('input'));
};

/**
 * The request is a piece of JSON text with its quotes, such as "cursor":"20", which tells the
 * second page from the first.
 */
const asks = (request: string, open: RequestCase['open'], ...steps: Step[]): RequestCase => ({ request, open, steps });

// An invitation and its copy share the same steps, because one choice leads to both requests. The
// round to edit names Retry as its way to ask again.
testRequests({
  'the list': asks('"summaries"', list, ({ wrapper }) => wrapper.get('form').trigger('submit')),
  'the next page': asks('"cursor":"20"', list, 'Next Page'),
  'an invitation': asks('"invite"', list, act(0, 'invite')),
  'its copy': asks('"copy"', list, act(0, 'invite')),
  'a round again': asks('"reopen"', list, act(2, 'reopen')),
  'the end of a round': asks('"close"', list, act(0, 'close'), confirm),
  'a round to edit': { ...asks('"overview"', list, act(0, 'edit')), again: ['Retry'] },
  'its new name': asks('"edit"', list, act(0, 'edit'), submit),
  'a round': asks('"overview"', round, 'Refresh'),
  'its people': asks('"members"', round, 'Refresh'),
  'what they say': asks('"feedback"', round, 'Refresh'),
  'a new round': asks('"create"', dialog, sites, submit),
});
