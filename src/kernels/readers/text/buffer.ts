/*
 * Keeps one text in memory while it is edited and turns it back into the bytes of its file. Bytes
 * are decoded and their line breaks normalised on the way in; offsets then count a break as one
 * unit, and the file's own breaks return on encoding. Edits pass through `change`, which checks
 * them, replaces the content and records a step that `undo` and `redo` replay. A save takes a
 * `snapshot`, calls `encodeChunk` until it is done, then `acknowledge` and finally `release`.
 * Contents are immutable, so the present, the saved and the snapshot texts can share their blocks.
 */
import {
  byteOrderMark,
  decodeLeniently,
  decodeText,
  encodedLength,
  encodeText,
  encodeTextFile,
  normalizeEncodingName,
  TextEncodingError,
  UnstorableCharacterError,
  type DecodedText,
} from '@/text/encodings'
import { KernelFailure } from '../../frame'
import { TextContent, type TextChange } from './content'
import { invertBatch, TextHistory, type ChangeBatch } from './history'
import { adoptText, readLineBreaks, showText, writeLineBreaks, type LineBreaks } from './line-breaks'

export interface TextState {
  /**
   * Goes up by one for a change, an undo or a redo that alters the text, but not for a new
   * selection alone.
   */
  readonly revision: number
  /** The text differs from the one last acknowledged as saved. */
  readonly dirty: boolean
  readonly canUndo: boolean
  readonly canRedo: boolean
  readonly selection: unknown
  /** Only in the answer to what changed the text. */
  readonly patch?: TextChange
  readonly encoding: string
  readonly lineSeparator: string
}

export interface ChangeOptions {
  /**
   * Checks the ranges and the size and then stops: text, selection and history stay untouched.
   */
  readonly validateOnly?: boolean
  /** Kept with the step, and given back when it is undone or made again. */
  readonly selection?: unknown
  /** Successive changes of one group are undone together. */
  readonly group?: string
}

/** Encoded at once, so that the caller can give others a turn between the chunks. */
const chunkUnits = 1 << 18

/** A text file being edited: it is written back in its own encoding, with its own line breaks. */
export class TextBuffer {
  private content: TextContent
  /**
   * Compared with the content by value, so undoing back to the saved text makes the buffer clean
   * again.
   */
  private saved: TextContent
  private file: Omit<DecodedText, 'text'>
  private readonly breaks: LineBreaks
  /** The file's bytes, where it spells a character in another way than the encoder would. */
  private readonly original: { content: TextContent; bytes: Uint8Array } | undefined
  private readonly history = new TextHistory()
  /**
   * By token, held until `release`; a token that isn't in here makes `encodeChunk` and
   * `acknowledge` fail.
   */
  private readonly snapshots = new Map<number, TextContent>()
  private lastToken = 0
  private revision = 0
  private selection: unknown = null
  private isReadonly = false
  /**
   * Running size of the encoded file, kept up to date by `growth` so that an edit needn't encode
   * the whole text to check the budget.
   */
  private byteLength: number

  /** Without an encoding the bytes are no file, but the UTF-8 form of a text: nothing is found out. */
  constructor(
    bytes: Uint8Array,
    encoding: string | undefined,
    private readonly maxBytes: number,
  ) {
    if (bytes.length > maxBytes) throw this.tooLong()
    const { text: decoded, ...file } =
      encoding === undefined
        ? { text: decodeLeniently(bytes, 'utf-8'), encoding: 'utf-8', hasByteOrderMark: false }
        : decodeText(bytes, encoding)
    const { text, breaks } = readLineBreaks(decoded)
    this.file = file
    this.breaks = breaks
    this.content = this.saved = TextContent.from(text)
    this.byteLength = bytes.length
    // A trial encoding shows whether unchanged text would come back with other bytes. Where it
    // would, the bytes that were read are kept.
    if (!file.encoding.startsWith('utf-') && !sameBytes(encodeText(decoded, file.encoding), bytes)) {
      this.original = { content: this.content, bytes }
    }
  }

  state(patch?: TextChange): TextState {
    return {
      revision: this.revision,
      dirty: !this.content.equals(this.saved),
      canUndo: this.history.canUndo,
      canRedo: this.history.canRedo,
      selection: this.selection,
      ...(patch && { patch }),
      encoding: this.file.encoding,
      lineSeparator: this.breaks.separator,
    }
  }

  /** The file as it was last saved, read in another encoding. What was changed since stays behind. */
  readAs(encoding: string): TextBuffer {
    // A new buffer is built and this one isn't altered, so a failure below leaves the editing
    // state intact. The new one starts with an empty history and no selection.
    const bytes = this.savedFile()
    const next = new TextBuffer(bytes, encoding, this.maxBytes)
    // Decoding may settle on another encoding than the one asked for; that counts as a failure
    // here.
    if (next.file.encoding !== normalizeEncodingName(encoding)) {
      throw new TextEncodingError('InvalidEncoding', `This file is not valid ${encoding}.`, { encoding })
    }
    next.revision = this.revision + 1
    // Tokens go on counting, so one handed out by the old buffer can't come to mean another text
    // in the new one.
    next.lastToken = this.lastToken
    next.isReadonly = this.isReadonly
    return next
  }

  /** From the next save on, the file has another encoding. */
  storeAs(encoding: string): TextState {
    this.assertWritable()
    this.file = { encoding: normalizeEncodingName(encoding), hasByteOrderMark: false }
    // The same text takes another number of bytes in another encoding, so the size is counted
    // afresh instead of adjusted.
    this.byteLength = this.size(this.content.slice())
    return this.state()
  }

  private savedFile(): Uint8Array {
    if (this.original && this.saved.equals(this.original.content)) return this.original.bytes
    return encodeTextFile({ ...this.file, text: writeLineBreaks(this.saved.slice(), this.breaks) })
  }

  text(): string {
    return showText(this.content.slice(), this.breaks)
  }

  /** At most that many units, never half a character. */
  prefix(length: number): string {
    // Fractions are cut off, and NaN or a negative length gives an empty text: 5.7 becomes 5, -3
    // becomes 0.
    const end = Math.max(0, Math.min(Math.trunc(length) || 0, this.content.length))
    const text = this.content.slice(0, end)
    return showText(isHighSurrogate(text, end - 1) ? text.slice(0, -1) : text, this.breaks)
  }

  /** Replaces the whole text, by the smallest change that does. */
  set(text: string): TextState {
    const before = this.text()
    const after = adoptText(text, this.breaks)
    const shorter = Math.min(before.length, after.length)
    let from = 0
    while (from < shorter && before.charCodeAt(from) === after.charCodeAt(from)) from++
    // Two characters may share their first unit and differ in the second. The common start then
    // ends inside a pair, so it steps back and the character is replaced whole.
    if (isHighSurrogate(before, from - 1)) from--
    let kept = 0
    // The common end may not reach into the common start. From `aa` to `aaa` the start takes both
    // units; without the limit the end would take them again, and the range would end before it
    // begins.
    while (
      kept < shorter - from &&
      before.charCodeAt(before.length - 1 - kept) === after.charCodeAt(after.length - 1 - kept)
    ) {
      kept++
    }
    // Likewise at the end: if the kept part begins with the second unit of a pair, that unit is
    // given up.
    if (isHighSurrogate(before, before.length - kept - 1)) kept--
    // An equal text arrives as an empty insertion, which `change` drops, so no step is recorded.
    return this.change([{ from, to: before.length - kept, insert: after.slice(from, after.length - kept) }])
  }

  change(changes: readonly TextChange[], { validateOnly, selection, group = '' }: ChangeOptions = {}): TextState {
    this.assertWritable()
    let end = 0
    // The ranges all refer to the text before this call, ascend and don't overlap, though they may
    // touch: 0 to 2 followed by 2 to 3 passes, 0 to 3 followed by 2 to 4 fails. They are checked
    // before anything is altered.
    for (const { from, to, insert } of changes) {
      const sound = Number.isInteger(from) && Number.isInteger(to) && typeof insert === 'string'
      if (!sound || from < end || to < from || to > this.content.length) {
        throw new KernelFailure('InvalidRange', `The range ${from} to ${to} doesn't fit the text.`)
      }
      end = to
    }
    // `removed` is what makes a step reversible and lets its growth be counted without the old
    // content.
    const adopted = changes
      .map(({ from, to, insert }) => ({
        from,
        to,
        insert: adoptText(insert, this.breaks),
        removed: this.content.slice(from, to),
      }))
      .filter(({ insert, removed }) => insert !== removed)
    const growth = this.growth(adopted)
    // A change that doesn't add bytes is let through even if the text is over the budget.
    if (growth > 0 && this.byteLength + growth > this.maxBytes) throw this.tooLong()
    if (validateOnly) return this.state()

    const selectionBefore = this.selection
    // Taken over even when no text changes, but then without a step to undo.
    if (selection !== undefined) this.selection = selection
    if (adopted.length === 0) return this.state()
    this.content = this.content.replace(adopted)
    this.byteLength += growth
    this.revision++
    this.history.add({ batches: [adopted], group, selectionBefore, selectionAfter: this.selection })
    return this.state(this.patchOf([adopted]))
  }

  undo(): TextState {
    this.assertWritable()
    const step = this.history.undo()
    if (!step) return this.state()
    this.selection = step.selectionBefore
    // The last batch is undone first, since its offsets fit the text that it left behind. `map`
    // makes a new array, so reversing it doesn't disturb the step.
    return this.retrace(step.batches.map(invertBatch).reverse())
  }

  redo(): TextState {
    this.assertWritable()
    const step = this.history.redo()
    if (!step) return this.state()
    this.selection = step.selectionAfter
    return this.retrace(step.batches)
  }

  setReadonly(value: boolean): TextState {
    this.isReadonly = value
    return this.state()
  }

  /** Fixes the present text for a save; edits may go on. */
  snapshot(): number {
    // Keeping the reference is enough, because an edit replaces the content and doesn't alter it.
    this.snapshots.set(++this.lastToken, this.content)
    return this.lastToken
  }

  /** The bytes of a snapshot from that offset on, and where the next chunk begins. */
  encodeChunk(token: number, from: number): { done: boolean; next: number; bytes: Uint8Array } {
    const content = this.snapshotOf(token)
    if (this.original && content.equals(this.original.content)) {
      return { done: true, next: content.length, bytes: this.original.bytes }
    }
    if (!Number.isInteger(from) || from < 0 || from > content.length) {
      throw new KernelFailure('InvalidRange', `The text has no offset ${from}.`)
    }
    let next = Math.min(from + chunkUnits, content.length)
    let text = content.slice(from, next)
    // A chunk must not end inside a pair, as neither half could be encoded alone. If the unit at
    // 262143 is a first half, the chunk ends there and the next one begins with it.
    if (next < content.length && isHighSurrogate(text, text.length - 1)) {
      text = text.slice(0, -1)
      next--
    }
    const body = this.encode(text, content, from)
    // The mark belongs at the start of the file, so later chunks go without it.
    const mark = from === 0 && this.file.hasByteOrderMark ? byteOrderMark(this.file.encoding) : []
    const bytes = new Uint8Array(mark.length + body.length)
    bytes.set(mark)
    bytes.set(body, mark.length)
    return { done: next === content.length, next, bytes }
  }

  /** That text now counts as saved. */
  acknowledge(token: number): TextState {
    // The snapshot counts as saved, not the present text: edits made during the save leave the
    // buffer dirty. Call this before `release`.
    this.saved = this.snapshotOf(token)
    return this.state()
  }

  release(token: number): void {
    this.snapshots.delete(token)
  }

  private encode(text: string, content: TextContent, from: number): Uint8Array {
    try {
      return encodeText(writeLineBreaks(text, this.breaks), this.file.encoding)
    } catch (error) {
      if (!(error instanceof UnstorableCharacterError)) throw error
      const linesBefore = showText(content.slice(0, from), this.breaks).split('\n').length - 1
      throw new UnstorableCharacterError(error.character, error.encoding, from + error.offset, linesBefore + error.line)
    }
  }

  private retrace(batches: readonly ChangeBatch[]): TextState {
    for (const batch of batches) {
      this.content = this.content.replace(batch)
      // Sizes depend on the batch alone, so it doesn't matter that the content has already been
      // replaced.
      this.byteLength += this.growth(batch)
    }
    this.revision++
    return this.state(this.patchOf(batches))
  }

  /** One range that covers batches made in this order. */
  private patchOf(batches: readonly ChangeBatch[]): TextChange {
    // Needs at least one batch, none of them empty, and the content as it is after the last one.
    // `oldEnd` counts in the text before all batches, `newEnd` in the text after those seen so
    // far.
    let range: { from: number; oldEnd: number; newEnd: number } | undefined
    for (const batch of batches) {
      const from = batch[0]!.from
      const to = batch.at(-1)!.to
      const growth = batch.reduce((sum, { insert, removed }) => sum + insert.length - removed.length, 0)
      range ??= { from, oldEnd: from, newEnd: from }
      // What lies past the range so far is unchanged text and widens both sides alike. Insert two
      // units at 5, then delete 9 to 10: the range is 5 to 5 against 5 to 7, then grows by 3 and
      // loses 1, giving 5 to 8 against 5 to 9.
      const beyond = Math.max(0, to - range.newEnd)
      range.from = Math.min(range.from, from)
      range.oldEnd += beyond
      range.newEnd += beyond + growth
    }
    const { from, oldEnd, newEnd } = range!
    return { from, to: oldEnd, insert: showText(this.content.slice(from, newEnd), this.breaks) }
  }

  /** By how many bytes the file grows. */
  private growth(batch: ChangeBatch): number {
    return batch.reduce((sum, { insert, removed }) => sum + this.size(insert) - this.size(removed), 0)
  }

  private size(text: string): number {
    // Measured with the file's own line breaks, so a break stored as two characters counts as
    // both.
    return encodedLength(writeLineBreaks(text, this.breaks), this.file.encoding)
  }

  private snapshotOf(token: number): TextContent {
    const content = this.snapshots.get(token)
    if (!content) throw new KernelFailure('InvalidState', 'This state of the text is no longer kept.')
    return content
  }

  private assertWritable(): void {
    if (this.isReadonly) throw new KernelFailure('ReadOnly', 'This text is read-only.')
  }

  private tooLong(): KernelFailure {
    return new KernelFailure('LimitExceeded', `The text exceeds its editing budget of ${this.maxBytes} bytes.`)
  }
}

function isHighSurrogate(text: string, at: number): boolean {
  // Outside of the text the unit is NaN and both comparisons fail, so callers may pass -1.
  const unit = text.charCodeAt(at)
  return unit >= 0xd800 && unit < 0xdc00
}

function sameBytes(a: Uint8Array, b: Uint8Array): boolean {
  if (a.length !== b.length) return false
  for (let at = 0; at < a.length; at++) if (a[at] !== b[at]) return false
  return true
}
