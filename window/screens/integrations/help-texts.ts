/*
 * Turns a platform's id and what is known about the account into its help: steps, optional notes
 * and questions. `helpFor` looks the id up in `texts` and calls the function found there, so
 * wording that depends on the snapshot or the capabilities is chosen anew at each call.
 * `documents` and `cloud` serve platforms whose help differs in a few places, while `paragraphs`
 * and `open` wrap plain strings in the shape the dialog takes. Nothing is translated here; the
 * Chinese sentences are passed on as they are.
 */
import type { Capabilities } from '../../../app/lib/contracts/account.js';
import type { ConnectionsState } from '../../../app/lib/contracts/sources/connections-state.js';
import type { HelpQuestion, Paragraph } from '../../components/dialogs/HelpDialog.vue';

export interface PlatformHelpTexts {
  steps: readonly Paragraph[];
  notes?: readonly string[];
  questions: readonly HelpQuestion[];
}

/**
 * A null snapshot and empty capabilities are both valid input: the functions below read them with
 * optional chaining or strict comparison and fall back to their more general wording.
 */
interface Known {
  snapshot: ConnectionsState | null;
  capabilities: Partial<Capabilities>;
  /** What the bot is called when nobody has read its name. */
  unnamedBot: string;
}

/**
 * Shown in place of `{p0}` so that the user can find the event in the platform's own settings; it
 * has to match the identifier there letter for letter.
 */
const commentEvent = 'drive.notice.comment_add_v1';
const paragraphs = (...texts: string[]): Paragraph[] => texts.map((text) => ({ text }));
/**
 * Makes a question that has an answer but no `title`; those with a title are written out in full.
 */
const open = (text: string): HelpQuestion => ({ answer: [{ text }] });

/**
 * Shared by GitHub and Gitee, where the user authorizes or adds repositories.
 */
const unheardRepository: HelpQuestion = {
  title: '已授权仓库，为什么还没有收到事件？',
  answer: paragraphs(
    '请检查是否已开始接收、目标仓库的跟踪开关是否开启，以及创建成果的 Agent 是否已接入 Tavirn。',
    '授权仓库不会关联之前已有的 PR 或 Issue。请先让原对话关联它，再发表新的评审或评论。',
  ),
};

/**
 * Both platforms get the same sentences; the provider just picks the snapshot entry, so `lark`
 * reads `lark_source`.
 */
function documents(provider: 'feishu' | 'lark', { snapshot, unnamedBot }: Known): PlatformHelpTexts {
  const source = snapshot?.[`${provider}_source`];
  const name = source?.display_name?.trim();
  return {
    steps: [
      { text: '让已接入的 Agent 在平台上创建文档或电子表格，它会自动关联到创建它的对话。' },
      {
        text: '评论任务只应由 Tavirn 接收。如果你自己的机器人也订阅了评论事件，请在那个应用中移除「评论添加」（{p0}）并发布，以免多个 Agent 处理同一条评论。Tavirn 接收应用保留此事件。',
        code: commentEvent,
      },
      {
        text: '选中成果中的文字，添加划词评论，在 @ 列表中选择 {p0}，写明要修改或回答什么。',
        code: name ? `@${name}` : unnamedBot,
      },
      { text: 'Tavirn 把任务送回关联的对话，Agent 处理后回复评论。进度可在「事件记录」中查看。' },
    ],
    notes: [
      ...(source?.app_id && !name ? ['尚未读取到机器人名称。请在平台的 @ 列表中选择已绑定应用的机器人。'] : []),
      '普通评论不会创建任务。全文评论无法在原讨论中回复，请使用划词评论。多维表格等成果能否使用，取决于成果权限和平台支持。',
    ],
    questions: [],
  };
}

/**
 * `choice` becomes the second of the three steps, and `isOpen` the answer to the one question.
 * ClickUp passes its own answer; the other callers take the default.
 */
function cloud(
  choice: string,
  isOpen = '请确认已在详情页添加接收来源，在「接收范围」中开启需要的事件，再从首页开始接收。',
) {
  return {
    steps: paragraphs(
      '点击「连接」，在浏览器完成授权。',
      choice,
      '在「接收范围」中开启需要的事件类型，然后在「事件记录」中查看更新。',
    ),
    questions: [open(isOpen)],
  };
}

/**
 * Unlike the default answer in `cloud`, this one doesn't mention the receiving scope. Google and
 * WebSub use it.
 */
const sourceAndReceiving = open('请确认已在详情页添加接收来源，并已从首页开始接收。');

/**
 * Functions rather than finished objects, because several of them read the snapshot or the
 * capabilities. The keys are the same platform ids as in `platformPages`.
 */
const texts: Record<string, (known: Known) => PlatformHelpTexts> = {
  browser: () => ({
    steps: paragraphs(
      '发起人在「关联关系」中为对话发起协作，或让当前 Agent 生成邀请。',
      '参与者登录 Tavirn，在协作网站上用浏览器插件提交反馈。',
    ),
    questions: [open('发起人只需接入一个 Agent 并开始接收。')],
  }),
  gmail: () => ({
    steps: paragraphs('在浏览器授权 Gmail 收件箱。', '在「事件记录」中查看新邮件的发件人、主题和时间。'),
    questions: [],
  }),
  'system-notifications': () => ({
    steps: paragraphs(
      '开启的来源每 10 秒在此 Mac 上检查一次。Mac 通知来自本机通知中心，iPhone 通知来自 Apple 转发到此 Mac 的记录。',
      '通知在此设备上处理。事件记录只保留来源应用、发送与接收时间和去重标识，标题、正文和回执记录不会上传。',
    ),
    questions: [
      {
        title: '为什么需要完全磁盘访问？',
        answer: paragraphs('macOS 把通知记录保存在受保护的位置，读取它们需要此权限。'),
      },
    ],
  }),
  github: () => ({
    steps: paragraphs(
      '让已接入的 Agent 在已授权的仓库中创建 PR 或 Issue。',
      '在其中发表评审或评论，写明要修改或回答什么。',
      'Tavirn 把协作事件送回创建它的对话，Agent 继续处理并回复。进度可在「事件记录」中查看。',
    ),
    notes: ['授权仓库后，Agent 创建的成果仍需关联来源，之后的事件才能送回原对话。'],
    questions: [unheardRepository],
  }),
  feishu: (known) => documents('feishu', known),
  lark: (known) => documents('lark', known),
  notion: ({ snapshot }) => {
    // The empty object lets the destructuring work before anything was read; both values are then
    // undefined and the note is left out. The note needs authorization and a ready webhook
    // together.
    const { status, webhook_ready: ready } = snapshot?.connections?.notion ?? {};
    return {
      steps: paragraphs(
        '在 Notion 中新建或选择一个存放 Agent 成果的父页，例如「AI 协作」，授权 Tavirn 时勾选它。在它下面新建的页面会继承授权。',
        '让 Agent 在这个父页下创建页面、表格等成果，它们会自动关联到当前对话。开始接收后，页面、段落或表格行的评论会显示在「事件记录」中，回复会出现在原讨论中。',
      ),
      notes: status === 'authorized' && ready ? ['服务已配置评论订阅，送达的评论会显示在「事件记录」中。'] : [],
      questions: [
        {
          title: 'AI 新建的页面还要授权吗？',
          answer: paragraphs(
            '在已共享父页下新建的页面无需单独授权。如果 Agent 在私人区域新建了顶级页，请把它移到共享父页下，或把它加入共享页面。',
            '恢复访问后，在那个 Agent 对话中重新发送关联请求，再发表一条新评论验证。',
          ),
        },
      ],
    };
  },
  gitee: () => ({
    steps: paragraphs(
      '授权 Gitee 账号，点击「添加仓库」，勾选你能管理 Webhook 的仓库并确认。',
      '让 Agent 创建 PR。概览或代码行中的评论会在「事件记录」中显示处理进度。',
      'Agent 会在 PR 概览中引用原评论并回复。',
    ),
    questions: [unheardRepository],
  }),
  gitlab: () => ({
    steps: paragraphs(
      '在公共 GitLab 完成授权，点击「添加仓库」选择项目。也可以在自托管标签页同时接入自己的实例，填写实例地址、本机只读令牌，需要时填写企业 CA。',
      '让 Agent 创建 MR。概览或代码行中的评论会在「事件记录」中显示处理进度。',
      'Agent 会在原讨论中回复。',
    ),
    questions: [
      {
        title: '自托管 GitLab 怎样接收评审意见？',
        answer: paragraphs(
          '在自托管标签页填写实例首页地址和个人访问令牌，点击「检查并保存」。公共 GitLab 与自托管实例可以同时接收，Agent 用原对话中已授权的工具修改和回复。',
          '让 Agent 创建 MR，或把已有 MR 的链接发给负责它的对话，让 Agent 关联它。',
          '请保持客户端运行并开始接收。如果实例只能从公司网络访问，请让此电脑保持连接公司网络或 VPN。',
          '客户端每分钟检查已关联的 MR，读取新评论所在的讨论和代码位置。连接中断后会继续，无需配置项目 Webhook。',
        ),
      },
    ],
  }),
  // Just the exact version 1 leads to the wording about the details page; an unread version gets
  // the one about binding files in the conversation.
  google: ({ capabilities }) => ({
    steps: paragraphs(
      '在 Google 文件选择器中选择文档、表格或演示文稿。',
      capabilities.workspaceSignalsVersion === 1
        ? '在详情页管理所选文件，在「事件记录」中查看批注。'
        : '选择文件后，在原 Agent 对话中绑定它们。',
    ),
    questions: [sourceAndReceiving],
  }),
  websub: () => ({
    steps: paragraphs('添加网址，等待显示「收件就绪」，然后在「事件记录」中查看新文章。'),
    questions: [sourceAndReceiving],
  }),
  // Without version 1 of the team scope there is no list of teams to tick, so the help describes
  // adding a team through an issue link.
  linear: ({ capabilities }) =>
    cloud(
      capabilities.linearTeamScopeVersion === 1 ? '勾选要接收事件的团队。' : '粘贴一个 Issue 链接，添加它所属的团队。',
    ),
  clickup: () =>
    cloud(
      '在详情页选择工作区和任务。Agent 创建并关联的任务会自动添加。',
      '在「接收范围」中开启需要的事件，再从首页开始接收。Agent 创建并关联的任务会自动订阅，已有任务可以在详情页选择。',
    ),
  bitbucket: () => cloud('选择一个工作区，接收其中所有仓库的事件。'),
  // As long as the snapshot doesn't report project selection, the help asks for links to single
  // video versions.
  frameio: ({ snapshot }) =>
    cloud(
      snapshot?.connections?.frameio?.project_selection
        ? '选择工作区和项目，自动接收新文件和新版本的评论。'
        : '添加要接收评论的视频版本链接。',
    ),
};

/**
 * The `!` satisfies the compiler alone: an id with no entry in `texts` throws here instead of
 * giving empty help.
 */
export const helpFor = (platform: string, known: Known): PlatformHelpTexts => texts[platform]!(known);
