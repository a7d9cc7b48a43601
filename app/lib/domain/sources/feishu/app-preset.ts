import { product } from '../../product.js';

/** What the app that receives comments is called on the platform, in both brands. */
export const receiverAppPreset = Object.freeze({
  name: 'Tavirn',
  avatar: product.logoURL,
  // Only the platform shows it.
  desc: '在成果评论中 @Tavirn，将交办送回原 Agent 会话。',
});
