/*
 * Keeps commands by id, and lists, searches and runs them. Registrations go into a map; reading
 * methods pick those of the wanted format and pass them through `resolve`, which asks for
 * availability in the given context and turns the answer into `disabled` and a reason. Searching
 * adds a score, where lower is better, and breaks ties by what ran last. That history grows only
 * through `run`, after a command has succeeded.
 */
import type { IconName } from '@/ui/base'

/** A command as the palette lists it. */
export interface EditorCommand {
  /** Dotted, the format first: "docx.file.save". */
  readonly id: string
  readonly label: string
  readonly description?: string
  readonly category: string
  readonly format: string
  readonly icon?: IconName
  /** Shown only: "Ctrl+S". */
  readonly shortcut?: string
  readonly keywords?: readonly string[]
  /** In the asked context. */
  readonly disabled?: boolean
  /**
   * Absent when the command is refused without a reason.
   */
  readonly disabledReason?: string
}

export interface EditorCommandContext {
  readonly format: string
  readonly documentId: string
  readonly revision?: number
  readonly [more: string]: unknown
}

/** A text says why the command can't run. */
export type CommandAvailability = boolean | string | { readonly enabled: boolean; readonly reason?: string }

export interface CommandRegistration {
  readonly descriptor: EditorCommand
  /**
   * Asked anew at each listing, search or run that has a context, and not at all without one; a
   * command that leaves it out is always enabled.
   */
  readonly availability?: (context: EditorCommandContext) => CommandAvailability
  readonly run: (context?: EditorCommandContext) => unknown
}

export interface CommandFilter {
  readonly context?: EditorCommandContext
  /** Commands of this format only. */
  readonly format?: string
}

const RECENT_LENGTH = 20

/** The commands of one or several editors: what there is, what can run now, and what ran last. */
export class EditorCommandRegistry {
  /**
   * By trimmed id, in the order of registration.
   */
  private readonly registrations = new Map<string, CommandRegistration>()
  /**
   * The latest first, each id once. Ids of removed commands may remain, so readers must look them
   * up.
   */
  private recentIds: readonly string[] = []

  /**
   * Throws on an empty or taken id. The function it returns removes the command again.
   */
  register(registration: CommandRegistration): () => void {
    const id = registration.descriptor.id.trim()
    if (!id) throw new Error('Editor command id must not be empty.')
    if (this.registrations.has(id)) throw new Error(`Editor command ${id} is already registered.`)
    // A new object for each registration, so that a removal called late can't delete another
    // command that has since taken the id.
    const own = { ...registration, descriptor: { ...registration.descriptor, id } }
    this.registrations.set(id, own)
    return () => {
      if (this.registrations.get(id) === own) this.registrations.delete(id)
    }
  }

  list(filter: CommandFilter = {}): EditorCommand[] {
    return this.admitted(filter).map((registration) => resolve(registration, filter.context))
  }

  private admitted({ format }: CommandFilter): CommandRegistration[] {
    const all = [...this.registrations.values()]
    return format === undefined ? all : all.filter(({ descriptor }) => descriptor.format === format)
  }

  /**
   * Ids are stored trimmed, and this one is compared as it is given.
   */
  has(id: string): boolean {
    return this.registrations.has(id)
  }

  /**
   * Recency is the place in this registry's own history, 0 for the latest; a command that isn't in
   * it gets 20, behind the last possible place, 19.
   */
  private matches(query: string, filter: CommandFilter) {
    const order = new Map(this.recentIds.map((id, index) => [id, index]))
    return this.admitted(filter).flatMap((registration) => {
      const score = commandScore(registration.descriptor, query)
      const recency = order.get(registration.descriptor.id) ?? RECENT_LENGTH
      return score === undefined ? [] : [{ registration, score, recency }]
    })
  }

  /** The best first; among equals those that ran last. The commands of `others` are found, too. */
  search(
    query: string,
    limit = 50,
    filter: CommandFilter = {},
    others: readonly EditorCommandRegistry[] = [],
  ): EditorCommand[] {
    // Sorting comes before the cut, so the limit drops the worst matches, and availability is
    // asked only for those that remain. Commands from different registries may share a recency, as
    // each counts its own; then the label decides.
    return [this.matches(query, filter), ...others.map((registry) => registry.matches(query, filter))]
      .flat()
      .toSorted(
        (a, b) =>
          a.score - b.score ||
          a.recency - b.recency ||
          a.registration.descriptor.label.localeCompare(b.registration.descriptor.label),
      )
      .slice(0, Math.max(0, limit))
      .map(({ registration }) => resolve(registration, filter.context))
  }

  /**
   * Rejects for an unknown id, for a command disabled in the given context, and when the command
   * itself fails. Without a context availability isn't checked, and the command has to refuse by
   * itself.
   */
  async run(id: string, context?: EditorCommandContext): Promise<void> {
    const registration = this.registrations.get(id)
    if (!registration) throw new Error(`Unknown editor command ${id}.`)
    const { disabled, disabledReason } = resolve(registration, context)
    if (context && disabled) throw new Error(disabledReason ?? `Editor command ${id} is disabled.`)
    // Awaited before the history changes, so a command that throws or rejects doesn't count as
    // recent.
    await registration.run(context)
    // Running "b" after "a", "b", "c" gives "b", "a", "c": the id moves to the front instead of
    // appearing twice.
    this.recentIds = [id, ...this.recentIds.filter((other) => other !== id)].slice(0, RECENT_LENGTH)
  }

  /**
   * Ids whose commands are gone or have another format are left out, so fewer than `limit` may
   * come back.
   */
  recent(limit = 10, filter: CommandFilter = {}): EditorCommand[] {
    const admitted = new Map(this.admitted(filter).map((one) => [one.descriptor.id, one]))
    return this.recentIds.slice(0, Math.max(0, limit)).flatMap((id) => {
      const registration = admitted.get(id)
      return registration ? [resolve(registration, filter.context)] : []
    })
  }
}

/**
 * Without a context or a condition the descriptor is returned as registered, not copied.
 */
function resolve({ descriptor, availability }: CommandRegistration, context?: EditorCommandContext): EditorCommand {
  if (!context || !availability) return descriptor
  const answer = availability(context)
  // A text counts as a refusal, even an empty one; only `true` or an object with `enabled` set
  // lets the command run.
  const isEnabled = typeof answer === 'object' ? answer.enabled : answer === true
  // The answer of the moment replaces any disabled state that the descriptor was registered with.
  const { disabled: _, disabledReason: __, ...plain } = descriptor
  if (isEnabled) return plain
  const reason = typeof answer === 'string' ? answer : typeof answer === 'object' ? answer.reason : undefined
  return { ...plain, disabled: true, ...(reason && { disabledReason: reason }) }
}

/** How well a text fits what somebody typed; 0 is perfect, nothing is no match. */
export function textScore(text: string, query: string): number | undefined {
  // Characters beyond those typed; among matches of one kind the shorter text wins.
  const rest = text.length - query.length
  if (query === '' || text === query) return 0
  if (text.startsWith(query)) return 10 + rest
  // For "save as" and "as" the word has index 1 and 5 characters are left over: 20 + 4 + 5 = 29.
  const word = text.split(/\s+/).findIndex((one) => one.startsWith(query))
  if (word >= 0) return 20 + 4 * word + rest
  const position = text.indexOf(query)
  if (position >= 0) return 40 + position + rest
  // The last resort: the typed characters in their order, with others between them. Starting at -1
  // makes the first search begin at 0.
  let at = -1
  let gaps = 0
  for (let index = 0; index < query.length; index++) {
    const found = text.indexOf(query[index]!, at + 1)
    if (found < 0) return undefined
    // Characters skipped before the first hit don't count, only those between hits.
    if (index > 0) gaps += found - at - 1
    at = found
  }
  return 80 + gaps + Math.max(0, rest)
}

/** What stands behind the label counts less. */
const SHARES: readonly [penalty: number, texts: (command: EditorCommand) => readonly (string | undefined)[]][] = [
  [0, ({ label }) => [label]],
  [5, ({ keywords = [] }) => keywords],
  [15, ({ category }) => [category]],
  [25, ({ description, id }) => [description, id]],
]

/**
 * The best single text decides; several matching texts don't add up. A label that starts with the
 * query and has 3 more characters scores 13, the same text as a keyword 18.
 */
function commandScore(command: EditorCommand, query: string): number | undefined {
  const wanted = query.trim().toLowerCase()
  if (wanted === '') return 0
  const scores = SHARES.flatMap(([penalty, textsOf]) =>
    textsOf(command).flatMap((text) => {
      // `textScore` minds upper and lower case, so both sides are lowered first.
      const score = text === undefined ? undefined : textScore(text.toLowerCase(), wanted)
      return score === undefined ? [] : [score + penalty]
    }),
  )
  // `Math.min` of nothing would be `Infinity`, which would pass for a match.
  return scores.length > 0 ? Math.min(...scores) : undefined
}
