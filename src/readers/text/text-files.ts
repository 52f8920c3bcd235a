/** Files that are shown and edited as text. */
// prettier-ignore
export const TEXT_EXTENSIONS = [
  'txt', 'log', 'java', 'js', 'mjs', 'cjs', 'jsx', 'ts', 'mts', 'cts', 'tsx', 'json', 'jsonl', 'jsonc', 'xml', 'html',
  'htm', 'css', 'scss', 'less', 'vue', 'py', 'pyw', 'rb', 'sh', 'bash', 'zsh', 'yml', 'yaml', 'toml', 'ini', 'conf',
  'cfg', 'properties', 'env', 'c', 'h', 'cpp', 'hpp', 'cc', 'cxx', 'cs', 'go', 'rs', 'sql', 'php', 'swift', 'kt', 'kts',
  'diff', 'patch', 'gradle', 'groovy', 'dockerfile', 'makefile', 'ps1', 'psm1', 'bat', 'cmd', 'lua', 'r', 'pl', 'pm',
  'dart', 'scala', 'proto', 'graphql', 'gql', 'tex', 'rst', 'adoc', 'srt', 'vtt', 'ipynb', 'gitignore', 'gitattributes',
  'editorconfig', 'npmrc',
] as const

/** Whether a text file can be exported as that format: as any kind of text, since only the name differs. */
export function isTextFormat(format?: string): boolean {
  return !format || format === 'text' || (TEXT_EXTENSIONS as readonly string[]).includes(format)
}
