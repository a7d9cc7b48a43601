import { mounted } from '../../../../test/support/window/mounted.js';
import { testRequests, type RequestCase, type Step } from '../../../../test/support/window/requests.js';
import ConnectionsView from '../ConnectionsView.vue';

const panel = (platform: 'feishu' | 'lark') => () =>
  mounted(ConnectionsView, { prepare: ({ store }) => void (store.state.connection = platform) });

const enter: Step[] = [
  'Use existing apps',
  ({ wrapper }) => wrapper.findAll('input')[0]!.setValue('cli_1'),
  ({ wrapper }) => wrapper.findAll('input')[1]!.setValue('secret-secret'),
];
const confirm: Step = () => document.querySelector<HTMLElement>('[role=dialog] .danger')!.click();
const scan = 'Scan the QR code to get started';

const asks = (request: string, platform: 'feishu' | 'lark', ...steps: Step[]): RequestCase => ({
  request,
  open: panel(platform),
  steps,
});

testRequests({
  'a code': asks('"begin"', 'lark', scan),
  'another code': asks('"refresh":true', 'lark', scan, 'Refresh QR Code'),
  'its page': asks('openURL', 'lark', scan, 'Open the authorization page in your browser'),
  'an app that exists': asks('"bind"', 'lark', ...enter, ({ wrapper }) => wrapper.get('form').trigger('submit')),
  'its check': asks('"verify"', 'feishu', 'Re-check'),
  'its end': asks('"disconnect"', 'feishu', 'Unlink', confirm),
  'news of it': {
    ...asks('"status"', 'feishu', ({ scripted }) => scripted.publish('connections.changed', 'feishu')),
  },
});
