/** Earlier wordings of the defaults: whoever still has one never chose it, and gets the new one. */
export const superseded: Readonly<Record<string, readonly string[]>> = {
  browser: [
    '用户希望就网站协作时，调用 tavirn_origin（action: review），取得这个对话的共享邀请链接。第一次先问清目标网站。在原对话中处理网站反馈，并按反馈 id 回报结果。',
  ],
};
