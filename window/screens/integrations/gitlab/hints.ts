/** What each field of an instance is for, a sentence a line. */

export const savedInstanceHints = ['此地址用于识别已关联的 MR。', '要连接其他地址，请添加实例。'];

/**
 * The port and a sub-path the installation lives under belong to the address; the path of a page
 * inside GitLab does not.
 */
export const newInstanceHints = [
  '从 GitLab 首页地址中去掉 /dashboard/home，保留协议、主机名和端口。',
  '例如 https://gitlab.example.com:8929/dashboard/home 应填写为 https://gitlab.example.com:8929。',
  '只有 GitLab 本身部署在 /gitlab 等子路径时，才保留该子路径。',
  '在本机或内网中，也可以填写 http://gitlab.test:8929 这样的地址。',
  'HTTP 支持私网 IP、单标签主机名及 .test、.internal、.local、.lan、.localhost、.home.arpa 域名。',
  'HTTP 明文传输令牌，仅用于可信网络，其他域名请使用 HTTPS。',
];

/**
 * The last line holds for updates alone: a new instance has no stored token to fall back on.
 */
export const tokenHints = [
  '使用能查看相关 MR 的账号，在个人资料设置中打开「个人访问令牌」。',
  '如果 GitLab 要求选择令牌类型，请选择旧版令牌。',
  '设置到期日期，只勾选 read_api，创建后立即复制令牌。',
  '令牌保存在此设备的系统安全存储中。',
  '更新实例时留空，会沿用已保存的令牌。',
];

/**
 * The first and last lines of a PEM block are its BEGIN and END markers, and without them it can't
 * be parsed.
 */
export const caHints = [
  '通常可以留空。',
  '如果实例使用公司内部证书，请向管理员索取 PEM 格式的 CA 证书。',
  '粘贴时保留首行和末行。',
];
