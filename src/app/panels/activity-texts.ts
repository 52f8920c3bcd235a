/** Texts of the activity panel, which its owner asks for by language. */
export type ActivityLanguage = 'en' | 'zh-CN'

/**
 * Each pair is English first, Chinese second, and `activityText` picks by that position. Names in
 * braces are filled in from parameters, so both languages of an entry have to use the same ones.
 */
const texts = {
  close: ['Close AI panel', '关闭 AI 面板'],
  sections: ['AI panel sections', 'AI 面板分区'],
  activity: ['Activity', '活动'],
  connect: ['Connect', '连接'],
  lastRead: ['Last read: {time}', '上次读取：{time}'],
  waiting: ['Waiting for the first request', '等待第一个请求'],
  clear: ['Clear', '清空'],
  locate: ['Go to the location for {title}', '定位到“{title}”'],
  toggle: ['Toggle details for {operation}', '展开或收起 {operation} 详情'],
  empty: [
    'Nothing yet. Actions your AI app runs show up here as they happen.',
    '暂无记录。AI 应用执行的操作会实时出现在这里。',
  ],
  heading: ['AI activity', 'AI 活动'],
  connectedBy: ['Connected by {agent}', '已由 {agent} 连接'],
  connectedWithoutIdentity: ['AI app connected', 'AI 应用已连接'],
  noIdentity: ['App name unavailable', '暂时无法显示应用名称'],
  notConnected: ['No AI app connected', '尚未连接 AI 应用'],
  ready: ['Connection is ready', '连接正常'],
  readyWithVersion: ['{agent} {version} · connection is ready', '{agent} {version} · 连接正常'],
  awaitingName: ['The app name appears here after it connects', '连接后会在这里显示应用名称'],
  checking: ['Preparing AI connections…', '正在准备 AI 连接…'],
  connectionFailed: ['AI connections are temporarily unavailable', 'AI 连接暂时不可用'],
  readyWithoutDocument: ['Ready — open a document to begin', '已准备好 — 请先打开文档'],
  readyForRequests: ['Ready for AI app requests', '已准备好接收 AI 应用的操作'],
  howToConnect: [
    'AI apps on this device can read and edit the documents that are open here, through the connection of the app that shows this page.',
    '本设备上的 AI 应用可以通过显示此页面的应用连接，读取和编辑在这里打开的文档。',
  ],
} satisfies Readonly<Record<string, readonly [english: string, chinese: string]>>

/**
 * Looks the pair up and fills its placeholders: `lastRead` in `zh-CN` with `time` as `10:30` gives
 * `上次读取：10:30`.
 */
export function activityText(
  language: ActivityLanguage,
  key: keyof typeof texts,
  parameters: Readonly<Record<string, string>> = {},
): string {
  // Whatever is not `zh-CN` gets the English text.
  const text = texts[key][language === 'zh-CN' ? 1 : 0]!
  // A function does the replacing, so a `$` in an agent's name stays as it is, and braces inside a
  // value are not filled in again. A parameter that isn't passed becomes empty: `connectedBy`
  // without `agent` ends after "by ".
  return text.replace(/\{(\w+)\}/g, (_, name: string) => parameters[name] ?? '')
}
