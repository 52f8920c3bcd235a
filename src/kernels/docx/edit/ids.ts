import { KernelFailure } from '@/kernels/frame'
import { blockIdOfParaId, normalizeParaId } from '@/word/model'
import type { RecordedOutcome } from '@/word/session/model'
import type { ParagraphIds } from '../read/context'

export type IdKind =
  | 'created'
  | 'insert'
  | 'group'
  | 'element'
  | 'node'
  | 'text'
  | 'data'
  | 'line'
  | 'list'
  | 'revision'

type Mutable<T> = { -readonly [Key in keyof T]: T[Key] }

/** Gives new nodes their names: recorded ones first, so that a replay names everything as the original did. */
export class IdSource {
  private site: string | undefined
  private recorded: RecordedOutcome = {}
  private outcome: Mutable<RecordedOutcome> = {}
  private readonly createdBlockIds: string[] = []
  private readonly nativeParaIds: string[] = []
  private readonly controlIds: string[] = []
  private given = 0

  constructor(
    /** The number last used. */
    public counter: number,
    private readonly ownSite: string | undefined,
    private readonly paragraphs: ParagraphIds,
    /** Identifiers that new paragraphs must take, when the caller reserves them. */
    private readonly reserved?: readonly string[],
    /** Whether a content control of the document has this number. */
    private readonly isControl: (id: string) => boolean = () => false,
  ) {
    this.site = ownSite
  }

  /** Reserved paragraph identifiers that nobody took. */
  get unused(): readonly string[] | undefined {
    return this.reserved?.slice(this.given)
  }

  /** Starts a command, with what is already decided about it. */
  begin(recorded: RecordedOutcome = {}): void {
    this.recorded = recorded
    const { idSequence } = recorded
    if (idSequence) this.counter = idSequence.start
    this.site = idSequence ? idSequence.siteId : this.ownSite
    this.outcome = { idSequence: { start: this.counter, ...(this.site !== undefined && { siteId: this.site }) } }
    this.createdBlockIds.length = this.nativeParaIds.length = this.controlIds.length = 0
  }

  /** What a replay of the command needs to give the same names. */
  finish(): RecordedOutcome {
    return {
      ...this.outcome,
      ...(this.createdBlockIds.length > 0 && { createdBlockIds: [...this.createdBlockIds] }),
      ...(this.nativeParaIds.length > 0 && { nativeParaIds: [...this.nativeParaIds] }),
      ...(this.controlIds.length > 0 && { createdContentControlIds: [...this.controlIds] }),
    }
  }

  next(kind: IdKind): string {
    return `word-${kind}-${this.site === undefined ? '' : `${this.site}-`}${++this.counter}`
  }

  /** The id of a new block that is no paragraph. */
  block(kind: IdKind = 'created', named?: string): string {
    const made = this.next(kind)
    const id = this.recorded.createdBlockIds?.[this.createdBlockIds.length] ?? named ?? made
    this.createdBlockIds.push(id)
    return id
  }

  /** The id of a new paragraph, which carries its identifier in the package unless the command names it otherwise. */
  paragraph(named?: string): string {
    // Counted in any case, so that what follows is named the same in a replay.
    const seed = this.next('created')
    const recorded = this.recorded.nativeParaIds?.[this.nativeParaIds.length]
    const native = recorded ?? this.replayedParagraph(seed) ?? this.reservedParagraph() ?? this.paragraphs.make(seed)
    this.paragraphs.take(native)
    this.nativeParaIds.push(native)
    const id = this.recorded.createdBlockIds?.[this.createdBlockIds.length] ?? named ?? blockIdOfParaId(native)
    this.createdBlockIds.push(id)
    return id
  }

  /** Keeps new paragraphs from getting an identifier that was given elsewhere. */
  take(paraId: string): void {
    this.paragraphs.take(paraId)
  }

  control(named?: string): string {
    const seed = this.next('data')
    const recorded = this.recorded.createdContentControlIds?.[this.controlIds.length]
    const id = recorded ?? named ?? this.freeControl(seed)
    this.controlIds.push(id)
    return id
  }

  /** Seeds begin anew each time a document is opened, so that its own controls may have what follows from one. */
  private freeControl(seed: string): string {
    let value = parseInt(this.paragraphs.make(seed), 16)
    const isTaken = (id: string) => this.isControl(id) || this.controlIds.includes(id)
    while (isTaken(String(value))) value = (value % 0x7fffffff) + 1
    return String(value)
  }

  /** Replayed on another state, a command may need paragraphs that it didn't make at first: alike everywhere, too. */
  private replayedParagraph(seed: string): string | undefined {
    return this.recorded.idSequence && this.paragraphs.named(seed)
  }

  private reservedParagraph(): string | undefined {
    if (!this.reserved) return undefined
    const id = normalizeParaId(this.reserved[this.given++] ?? '')
    if (id === undefined) throw new KernelFailure('ParaIdExhausted', 'There are not enough paragraph identifiers.')
    return id
  }
}
