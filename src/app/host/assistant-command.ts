const commands = ['home', 'activity', 'recent', 'open-recent', 'new-document', 'set-mode'] as const
const sources = ['harmonyos', 'ios', 'android'] as const

/** What the system's assistant asks of the workspace. */
export interface AssistantCommand {
  readonly type: 'assistant-command'
  readonly command: (typeof commands)[number]
  /** Of the new document. */
  readonly format?: string
  readonly mode?: 'reading' | 'editing'
  readonly source: (typeof sources)[number]
  readonly requestId?: string
}

/** Texts that stand for a command: shells send them from shortcuts of the system, which carry a single word. */
const shortcuts: Readonly<Record<string, Omit<AssistantCommand, 'type' | 'source'>>> = {
  home: { command: 'home' },
  activity: { command: 'activity' },
  recent: { command: 'recent' },
  'open-recent': { command: 'open-recent' },
}

/** Gives null for anything that isn't a complete command; `creatable` are the formats of new documents. */
export function parseAssistantCommand(message: string, creatable: ReadonlySet<string>): AssistantCommand | null {
  const shortcut = Object.hasOwn(shortcuts, message) ? shortcuts[message] : undefined
  if (shortcut) return { type: 'assistant-command', source: 'android', ...shortcut }

  let value: Readonly<Record<string, unknown>> | null
  try {
    value = JSON.parse(message) as typeof value
  } catch {
    return null
  }
  if (value?.type !== 'assistant-command') return null
  const { format, requestId } = value
  const command = commands.find((known) => known === value.command)
  const mode = (['reading', 'editing'] as const).find((known) => known === value.mode)
  if (!command) return null
  if (command === 'new-document' && !(typeof format === 'string' && creatable.has(format))) return null
  if (command === 'set-mode' && !mode) return null
  return {
    type: 'assistant-command',
    command,
    ...(typeof format === 'string' && { format }),
    ...(mode && { mode }),
    source: sources.find((known) => known === value.source) ?? 'android',
    ...(typeof requestId === 'string' && { requestId }),
  }
}
