/*
 * Holds the help shown for each agent platform: the steps to get started and the questions with
 * their answers. Both are looked up by platform id, and a general part is appended to what is
 * found. A platform without an entry gets the general part alone, so the lookups need no check
 * beforehand.
 */
import type { HelpQuestion as Question } from '../../components/dialogs/HelpDialog.vue';

/**
 * One opening step for each platform id. The ids must match those passed to stepsFor; a misspelt
 * one isn't reported, its step is just absent.
 */
const firstSteps = new Map([
  ['openclaw', '在本页检测 OpenClaw 并安装插件。接收评论期间，请让 OpenClaw Gateway 保持运行。'],
  [
    'codex',
    '安装插件后，打开或恢复要接收评论的 Codex 原线程。看到信任 Tavirn Hook 的提示时，核对名称后确认。接收期间，请让本机 Codex App Server 保持运行。',
  ],
  ['claude-code', '安装插件后，在 Claude Desktop 的本机 Code 或 Claude Code 命令行中重新打开原对话。'],
  ['hermes', '安装插件后，在当前配置中恢复 Hermes 原对话并发送一条消息。如果通过 Gateway 聊天，请先重启这个 Gateway。'],
  ['opencode', '安装插件后，重启 OpenCode Desktop，再打开创建成果的对话。'],
  ['deepseek-harness', '安装插件后，用连接页显示的命令启动本机 Web 工作台，再打开创建成果的对话。'],
]);

/**
 * These follow the platform's own step, so they must read well after each of them.
 */
const sharedSteps = [
  '接入正在使用的协作平台，在首页点击「开始接收」。然后让原对话创建成果，并用 Tavirn 把它关联到这个对话。',
  '例如，在已授权仓库的 PR 下发表一条新评论。投递状态可在「事件记录」中查看，回复会出现在 GitHub 的原讨论中。',
];

/**
 * flat keeps a found string as one step, drops the empty array of an unknown platform and spreads
 * the shared steps. "codex" gives three steps, an unknown id two.
 */
export const stepsFor = (platform: string): readonly string[] => [firstSteps.get(platform) ?? [], sharedSteps].flat();

/**
 * Not every platform with a first step has a question here: opencode and deepseek-harness get only
 * the repository question. Where a text contains {p0}, its entry also has a code, so change the
 * two together.
 */
const questions = new Map<string, Question>([
  [
    'codex',
    {
      title: '提示等待授权，我应该去哪里确认？',
      answer: [
        {
          text: '回到创建 PR 的 Codex 原线程，查看它请求的工具和操作。读取文件、运行命令和回复可能分别询问，请逐项确认，再核对 PR 的改动和回复。',
        },
        {
          text: '首次接入时，输入 {p0} 可以看到等待信任的 Tavirn Hook。如果没有等待项，请打开原线程，再回到本页运行环境检查。',
          code: '/hooks',
        },
      ],
    },
  ],
  [
    'claude-code',
    {
      title: '显示后台权限受限，为什么终端没有弹窗？',
      answer: [
        {
          text: '命令行在后台处理评论时，如果某个工具被拒绝，较早打开的终端可能不会弹出提示。Claude Desktop 会在原窗口中显示请求。',
        },
        {
          text: '在「事件记录」中打开这条评论。如果列出了「受限工具」，请记下名称，核对 PR 的改动和回复，再让 Claude 在原对话中完成其余工作，并授予它请求的权限。',
        },
        {
          text: '在原项目的 Claude Code 中输入 {p0}，允许需要的工具，再发表一条新评论验证。',
          code: '/permissions',
        },
      ],
    },
  ],
  [
    'openclaw',
    {
      title: 'OpenClaw 提示插件或 Hook 权限被禁用怎么办？',
      answer: [
        {
          text: '在 OpenClaw 的插件设置中找到 {p0}，确认它已启用。如果设有允许列表，请把它加入；如果可以设置会话访问，请允许它的 Hook 访问原对话。',
          code: 'tavirn-origin',
        },
        {
          text: '然后回到本页，用第 2 步的按钮检查、修复或重新加载。Agent 在原对话中关联 PR 后，打开「插件运行诊断」，查看「插件加载」和「关联原对话」。',
        },
      ],
    },
  ],
  [
    'hermes',
    {
      title: '提示会话不匹配，怎样核对原对话？',
      answer: [
        {
          text: '先确认本页接入的配置，再回到该配置中创建 PR 的 Hermes 原对话，发送一条消息。如果使用 Gateway，请确认它正在运行。',
        },
        {
          text: '把 PR 的完整链接发给这个对话，让 Hermes 用 Tavirn 核对关联。确认归属后，在同一个 PR 下发表新评论，看原讨论中是否收到回复。',
        },
      ],
    },
  ],
]);

/**
 * Concerns the code host rather than the agent, so it is given for all platforms, after their own
 * question.
 */
const repositoryQuestion: Question = {
  title: '关联 PR 时提示仓库未授权，怎么办？',
  answer: [
    {
      text: '如果显示 {p0}，请打开「接入」中的 GitHub，点击「修改 GitHub 授权范围」，在拥有这个 PR 的个人或组织下选择该仓库。',
      code: 'github_repository_access_denied',
    },
    {
      text: '回到 Tavirn，点击「同步数据」，确认该仓库已开启跟踪。再把 PR 的完整链接发给创建它的原对话，让它用 Tavirn 重新关联。关联后，发表一条新评论。',
    },
  ],
};

/**
 * flat goes one level deep and doesn't enter objects, so the answer lists inside the questions
 * stay whole.
 */
export const questionsFor = (platform: string): readonly Question[] =>
  [questions.get(platform) ?? [], repositoryQuestion].flat();
