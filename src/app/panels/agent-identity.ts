/** How a connected AI application is shown. */
export interface AgentIdentity {
  readonly label: string
  readonly accent: string
  /** Short text in a circle, or a terminal. */
  readonly mark: string | 'terminal'
}

/** Ids by which applications introduce themselves, and what stands for them. */
const known: Readonly<Record<string, AgentIdentity>> = {
  cli: { label: 'Terminal', accent: '#45576d', mark: 'terminal' },
  xiaoyi: { label: '小艺', accent: '#2a62c4', mark: '艺' },
}

export function agentIdentity(clientId = '', clientLabel = ''): AgentIdentity {
  const identity = Object.hasOwn(known, clientId) ? known[clientId] : undefined
  if (identity) return identity
  const label = clientLabel || clientId || 'AI'
  return { label, accent: '#7346b5', mark: [...label][0]!.toUpperCase() }
}
