import { assertOfficePackageIntegrity, readZip } from '@/ooxml'
import { firstDifference } from './difference.mjs'
import type { DocumentFile, DocumentKind } from './kind'
import { assertStrictXml, partingOf, partsOf } from './saved-package'
import { convertByLibreOffice } from './second-opinion.mjs'

/**
 * What must hold for every editor: an edit changes what it says and nothing else. Documents are edited through the code
 * that people's hands reach, only without a screen.
 */
export interface Hands {
  /**
   * All that the document says and looks like, without names that are the session's own. Letters of one look stand in one
   * text, however the file cuts them. What stayed the same should be the same object, so that comparing is quick.
   */
  content(): unknown
  /** Joins described pieces that have become neighbours. */
  readonly join: Describer['join']
  /** What follows from the content, such as results of formulas. */
  readonly results?: () => unknown
  /** Makes all of that anew, which must change nothing. */
  readonly renew?: () => void
  /** How many tables, notes and comments there are, by the names that LibreOffice's files have for them. */
  readonly counts?: () => Readonly<Record<string, number>>
  /** What an edited document says again once it is saved and opened; `content` unless given. */
  readonly saved?: () => unknown
  /** The document's records, names included. */
  state(): unknown
  /** Everything that takes letters. */
  places(): readonly TextPlace[]
  /** What people cut and paste. */
  pieces(): readonly Piece[]
  /** False: nobody may take that out. */
  cut(): boolean | Promise<boolean>
  paste(): unknown
  /** After a paste: selects what has come. */
  selectPasted(): void
  /** Where the next paste goes. */
  caret(): unknown
  setCaret(caret: unknown): void
  /** Does whatever the dice say, and names it; nothing where that can't be done. */
  edit(roll: Dice): string | undefined | Promise<string | undefined>
  /** False when there is nothing left. */
  undo(): boolean
  redo(): boolean
  save(): Uint8Array | Promise<Uint8Array>
  close?(): void
}

export interface TextPlace {
  /** What kind of text it is, such as "cell". */
  readonly kind: string
  readonly name: string
  /** Parts of the file that hold it. */
  readonly part: RegExp
  text(): string
  /** Where a letter goes that is typed there, if not right there. */
  readonly placeOf?: (offset: number) => number
  /** Puts a letter there as a person does. False: nobody may write there. */
  type(offset: number, letter: string): boolean | Promise<boolean>
  /** Takes out the letter before that place. */
  takeOut(offset: number): unknown
  /** The text of a field, which is written whole at each pause, with whatever was typed since the last one. */
  readonly rewrite?: (text: string) => unknown
}

export interface Piece {
  /** Such as "a run with a footnote". */
  readonly kind: string
  readonly name: string
  /** False: it can't be selected any more. */
  select(): boolean
  /** Once it is cut: another place that could take it; nothing where there is none. */
  elsewhere(): unknown
}

/** A number below the given one; the same row of numbers for the same seed. */
export type Dice = (below: number) => number

export function dice(seed: number): Dice {
  let state = (seed * 7919 + 1) >>> 0
  return (below) => {
    state = (Math.imul(state, 1_664_525) + 1_013_904_223) >>> 0
    return Math.floor((state / 2 ** 32) * below)
  }
}

export interface HandsOptions {
  readonly extensions: readonly string[]
  readonly kernels?: readonly string[]
  /** Nothing where people can only read the document. */
  readonly open: (bytes: Uint8Array<ArrayBuffer>, file: DocumentFile) => Promise<Hands | undefined>
}

/** Stands in no document, and has no capital. */
export const LETTER = 'ʔ'

/** So much is tried in each document. Of large ones less, evenly over all of it. */
const MOST_PLACES = 60
const LEAST_PLACES = 8
const MOST_OF_A_KIND = 3
const SEEDS = 2
const EDITS = 25
/** Bytes of a file that counts as large. */
const LARGE = 300_000

const share = ({ size, effort = 1 }: DocumentFile) => effort * Math.min(1, LARGE / size)
/** Results of long calculations differ in their last digits. */
const ROUNDED = 1e-6
/** What a row says of its cells to those who read fast. */
const HINTS = / spans="[\d: ]*"/g

/** Parts that every save may change. */
const ALWAYS = /^docProps\/|^\[Content_Types\]|^_rels\/|signature/i
/** Lists that keep what nobody uses any more. */
const GROWING = /^xl\/(?:styles|sharedStrings)\.xml$/

export function evenly<Item>(items: readonly Item[], most: number): readonly Item[] {
  if (items.length <= most) return items
  return Array.from({ length: most }, (_, index) => items[Math.floor(((index + 0.5) * items.length) / most)]!)
}

function byKind<Item extends { readonly kind: string }>(items: readonly Item[], most: number): readonly Item[] {
  const kinds = new Map<string, Item[]>()
  for (const item of items) kinds.set(item.kind, [...(kinds.get(item.kind) ?? []), item])
  return [...kinds.values()].flatMap((all) => evenly(all, most))
}

/** Descriptions whose order says nothing. The letter leaves them in their places. */
export function inAnyOrder(items: readonly unknown[]): unknown[] {
  const keyed = items.map((item) => [JSON.stringify(item)?.replaceAll(LETTER, '') ?? '', item] as const)
  return keyed.sort(([a], [b]) => (a < b ? -1 : a > b ? 1 : 0)).map(([, item]) => item)
}

const show = (text: string) => JSON.stringify(text.length > 80 ? `${text.slice(0, 80)}…` : text)

/** Between two characters, however many units they have. */
export function middleOf(text: string): number {
  let middle = Math.floor(text.length / 2)
  while (middle > 0 && /^(?:[\udc00-\udfff]|\p{M}|\u200d)/u.test(text.slice(middle))) middle--
  return middle
}

const count = (text: string) => text.split(LETTER).length - 1

/** What differs beside the letter, which must have come so often as wanted and look like the text around it. */
function beside(before: unknown, after: unknown, join: Describer['join'], wanted = 1): string | undefined {
  const found: string[] = []
  let stranger: string | undefined
  const without = (old: unknown, value: unknown, path: string): unknown => {
    if (old === value) return value
    if (typeof value === 'string') {
      for (let times = count(value); times > 0; times--) found.push(path)
      return value.replaceAll(LETTER, '')
    }
    if (Array.isArray(value)) {
      const known = Array.isArray(old) ? (old as unknown[]) : []
      const alone = value.findIndex((item) => item?.text === LETTER)
      const [left, right] = [value[alone - 1], value[alone + 1]]
      if (alone >= 0 && left?.text && right?.text && join([left, right]).length === 1) {
        stranger = `the letter looks otherwise than the text around it: ${JSON.stringify([left, value[alone]])}`
      }
      const had = found.length
      const items = value.map((item, index) => without(known[index], item, `${path}/${index}`))
      return found.length > had ? join(items) : items
    }
    if (typeof value !== 'object' || value === null) return value
    const known = typeof old === 'object' && old !== null ? (old as Readonly<Record<string, unknown>>) : {}
    return Object.fromEntries(
      Object.entries(value).map(([key, item]) => [key, without(known[key], item, `${path}/${key}`)]),
    )
  }
  const rest = without(before, after, '')
  if (found.length === 0) return 'the letter didn’t come'
  if (found.length !== wanted) return `the letter came ${found.length} times: ${found.join(', ')}`
  return stranger ?? firstDifference(before, rest)
}

/** Every kind of failure with the first document's places that show it. */
class Failures {
  private readonly found = new Map<string, { example: string; times: number }>()

  add(kind: string, place: string, reason: string): void {
    const known = this.found.get(kind)
    if (known) known.times++
    else this.found.set(kind, { example: `${place}: ${reason}`, times: 1 })
  }

  throwAny(): void {
    if (this.found.size === 0) return
    const lines = Array.from(this.found, ([kind, { example, times }]) => `${kind} (${times}): ${example}`)
    throw new Error(lines.join('\n    '))
  }
}

const undoAll = (hands: Hands) => {
  let steps = 0
  while (hands.undo()) steps++
  return steps
}

export interface Description {
  /** Members that are names of the session or the file. */
  readonly own: ReadonlySet<string>
  /** Pieces of one text or of one mark, which files cut as they like. */
  readonly isPiece: (record: Readonly<Record<string, unknown>>) => boolean
  /** The record without what it says twice, or in one of several ways. */
  readonly simplified?: (record: Readonly<Record<string, unknown>>) => Readonly<Record<string, unknown>>
  /** It only holds others, and says nothing itself. */
  readonly isPlain?: (record: Readonly<Record<string, unknown>>) => boolean
  /** What a name stands for, where that matters. */
  readonly meaning?: (key: string, name: string) => unknown
}

type Fields = Readonly<Record<string, unknown>>

export interface Describer {
  /** Each record is described once. */
  describe(value: unknown): unknown
  join(items: readonly unknown[]): unknown[]
}

/** Describes records for `content`. */
export function describer({
  own,
  isPiece,
  simplified = (record) => record,
  isPlain = () => false,
  meaning = () => undefined,
}: Description): Describer {
  const known = new WeakMap<object, unknown>()
  const looks = new WeakMap<object, string>()
  const isRecord = (value: unknown): value is Fields => typeof value === 'object' && value !== null
  /** All of a piece but what it holds. */
  function lookOf(piece: Fields): string {
    let look = looks.get(piece)
    if (look === undefined) {
      const { text: _, children: __, ...rest } = piece
      looks.set(piece, (look = JSON.stringify(Object.entries(rest).sort(([a], [b]) => (a < b ? -1 : 1)))))
    }
    return look
  }
  const holds = (piece: Fields) =>
    typeof piece.text === 'string' ? 'text' : Array.isArray(piece.children) ? 'children' : ''

  const isEmpty = ({ text, children }: Fields) => text === '' || (Array.isArray(children) && children.length === 0)

  function joined(items: readonly unknown[]): unknown[] {
    const all: unknown[] = []
    for (const item of items) {
      const last = all.at(-1)
      if (isRecord(item) && isPiece(item) && isEmpty(item)) continue
      const isMore =
        isRecord(last) &&
        isRecord(item) &&
        isPiece(item) &&
        holds(item) !== '' &&
        holds(last) === holds(item) &&
        lookOf(last) === lookOf(item)
      if (!isMore) all.push(item)
      else if (holds(item) === 'text') all[all.length - 1] = { ...last, text: `${last.text}${item.text}` }
      else {
        const children = joined([...(last.children as unknown[]), ...(item.children as unknown[])])
        all[all.length - 1] = { ...last, children }
      }
    }
    return all
  }

  function described(value: unknown): unknown {
    if (!isRecord(value) || ArrayBuffer.isView(value)) return value
    let description = known.get(value)
    if (description !== undefined) return description
    if (Array.isArray(value)) {
      const items = value.flatMap((item) => {
        const inner = described(item) as Fields
        return isRecord(item) && isPlain(item as Fields) ? ((inner.children ?? []) as unknown[]) : [inner]
      })
      description = joined(items)
    } else {
      const fields: [string, unknown][] = []
      for (const [key, member] of Object.entries(simplified(value))) {
        const inner = own.has(key) ? (typeof member === 'string' ? meaning(key, member) : undefined) : described(member)
        const isBlank = isRecord(inner) && !Array.isArray(inner) && Object.keys(inner).length === 0
        if (inner !== undefined && !isBlank) fields.push([key, inner])
      }
      description = Object.fromEntries(fields)
    }
    known.set(value, description)
    return description
  }
  return { describe: described, join: joined }
}

const OPEN_FORMATS: Readonly<Record<string, string>> = { d: 'odt', x: 'ods', p: 'odp', v: 'odg' }

/** What LibreOffice reads in a file: every paragraph in its order, and how often each kind of thing is there. */
async function seenByLibreOffice(bytes: Uint8Array, name: string) {
  const extension = name.slice(name.lastIndexOf('.') + 1)
  const [file] = (await convertByLibreOffice(bytes, extension, OPEN_FORMATS[extension[0]!]!)).values()
  const xml = new TextDecoder().decode(readZip(new Uint8Array(file!)).get('content.xml')!.bytes())
  const body = xml.slice(xml.indexOf('<office:body>'))
  const texts = Array.from(body.matchAll(/<text:(?:p|h)\b[^>]*?(?:\/>|>(.*?)<\/text:(?:p|h)>)/gs), ([, text = '']) =>
    text.replaceAll(/<[^>]+>/g, ''),
  )
  const counts: Record<string, number> = {}
  for (const [, element] of body.matchAll(/<((?:table:table|text:note|office:annotation|draw:[\w-]+))[ >]/g)) {
    counts[element!] = (counts[element!] ?? 0) + 1
  }
  return { counts, shown: { texts: texts.filter((text) => !/\bRAND/.test(text)), counts } }
}

/** How many more of a kind LibreOffice finds in the second file. */
async function countsByLibreOffice(before: Uint8Array, after: Uint8Array, name: string) {
  const [old, now] = [await seenByLibreOffice(before, name), await seenByLibreOffice(after, name)]
  return (element: string) => (now.counts[element] ?? 0) - (old.counts[element] ?? 0)
}

type Proof = (
  hands: Hands,
  file: DocumentFile,
  reopen: (saved: Uint8Array) => Promise<Hands>,
  failures: Failures,
) => unknown

interface OpenedForProofs {
  readonly bytes: Uint8Array<ArrayBuffer>
  /** For the first proof; the others open the document anew, for each leaves it as it likes. */
  first: Hands | undefined
}

/** The proofs of one editor. */
export function keptByHands({ extensions, kernels = [], open }: HandsOptions): DocumentKind<OpenedForProofs> {
  const check = (prove: Proof) => async (opened: OpenedForProofs, file: DocumentFile) => {
    const hands = opened.first ?? (await open(new Uint8Array(opened.bytes), file))
    opened.first = undefined
    if (!hands) return
    const failures = new Failures()
    const reopen = async (saved: Uint8Array) => {
      const again = await open(new Uint8Array(saved), file)
      if (!again) throw new Error('what was saved can’t be edited any more')
      return again
    }
    await prove(hands, file, reopen, failures)
    hands.close?.()
    failures.throwAny()
  }
  const typing: Proof = async (hands, file, reopen, failures) => {
    const tried = new Set<string>()
    for (const place of evenly(hands.places(), Math.max(LEAST_PLACES, Math.round(MOST_PLACES * share(file))))) {
      const [before, results] = [hands.content(), hands.results?.()]
      const fail = (reason: string) => failures.add(place.kind, place.name, reason)
      const text = place.text()
      const middle = place.placeOf?.(middleOf(text)) ?? middleOf(text)
      const isTold = !tried.has(place.kind) && (tried.size === 0 || file.size < LARGE)
      const parts = isTold ? partsOf(await hands.save()) : undefined
      if (!(await place.type(middle, LETTER))) continue
      const typed = place.text()
      const expected = text.slice(0, middle) + LETTER + text.slice(middle)
      // Names of functions are written in capitals.
      if (typed.toUpperCase() !== expected.toUpperCase()) fail(`${show(text)} became ${show(typed)}`)
      const more = beside(before, hands.content(), hands.join)
      if (more) fail(`with the letter, ${more}`)
      tried.add(place.kind)
      if (parts) {
        const saved = partsOf(await hands.save())
        const other = partingOf(parts, saved, (name) => ALWAYS.test(name) || place.part.test(name))
        if (other) fail(`with the letter saved, ${other}`)
      }
      await place.takeOut(middle + LETTER.length)
      const left = firstDifference(before, hands.content()) ?? firstDifference(results, hands.results?.(), ROUNDED)
      if (left) fail(`without it again, ${left}`)
      if (more || left) undoAll(hands)
      if (!place.rewrite || text.length < 2) continue
      await place.rewrite(text[0] + LETTER + text.slice(1) + LETTER)
      const both = beside(before, hands.content(), hands.join, 2)
      if (both) failures.add(`${place.kind}, two letters at once`, place.name, both)
      await place.rewrite(text)
      const rest = firstDifference(before, hands.content())
      if (rest) fail(`without both again, ${rest}`)
      if (both || rest) undoAll(hands)
    }
    const saved = await hands.save()
    const again = await reopen(saved)
    const difference = firstDifference(hands.content(), again.content())
    if (difference) failures.add('saved', 'opened again', difference)
    if (!file.secondOpinion || file.mayBeRefused) return
    const before = await seenByLibreOffice(await file.read(file.name), file.name)
    const after = await seenByLibreOffice(saved, file.name)
    const parting = firstDifference(before.shown, after.shown)
    if (parting) failures.add('saved', 'in LibreOffice', parting)
  }

  const moving: Proof = async (hands, file, reopen, failures) => {
    for (const piece of byKind(hands.pieces(), Math.max(1, Math.round(MOST_OF_A_KIND * share(file))))) {
      const [before, results] = [hands.content(), hands.results?.()]
      for (const way of ['back', 'away and back'] as const) {
        const fail = (reason: string) => failures.add(`${piece.kind}, ${way}`, piece.name, reason)
        if (!piece.select()) continue
        try {
          if (!(await hands.cut())) continue
          const home = hands.caret()
          const elsewhere = way === 'back' ? home : piece.elsewhere()
          if (elsewhere !== undefined && way !== 'back') {
            hands.setCaret(elsewhere)
            await hands.paste()
            hands.selectPasted()
            await hands.cut()
            hands.setCaret(home)
          }
          await hands.paste()
          const difference =
            firstDifference(before, hands.content()) ?? firstDifference(results, hands.results?.(), ROUNDED)
          if (difference) fail(difference)
        } catch (error) {
          fail((error as Error).message)
        }
        undoAll(hands)
        const left = firstDifference(before, hands.content())
        if (left) throw new Error(`${piece.kind} ${piece.name}, undone: ${left}`)
      }
    }
    await reopen(await hands.save())
  }

  const undoing: Proof = async (hands, file, reopen, failures) => {
    const original = await hands.save()
    const [first, counts] = [hands.state(), hands.counts?.()]
    const edits = Math.max(LEAST_PLACES, Math.round(EDITS * Math.min(1, share(file))))
    for (let seed = 1; seed <= Math.max(1, Math.round(SEEDS * share(file))); seed++) {
      const roll = dice(seed)
      const done: string[] = []
      const fail = (kind: string, reason: string) =>
        failures.add(kind, `seed ${seed}`, `${reason}\n      after ${done.join(', ')}`)
      for (let step = 0; step < edits; step++) {
        const edit = await hands.edit(roll)
        if (edit) done.push(edit)
      }
      const results = hands.results?.()
      hands.renew?.()
      const stale = firstDifference(results, hands.results?.(), ROUNDED)
      if (stale) fail('made anew', stale)
      const last = hands.state()
      const saved = await hands.save()
      try {
        assertStrictXml(original, saved)
        assertOfficePackageIntegrity(saved, file.name, original)
        const again = await reopen(saved)
        const told = ({ saved: outline, content }: Hands) => (outline ?? content)()
        const difference = firstDifference(told(hands), told(again), 0.1)
        if (difference) fail('saved and opened again', difference)
        again.close?.()
        if (file.secondOpinion && hands.counts && !file.mayBeRefused) {
          const others = await countsByLibreOffice(original, saved, file.name)
          for (const [name, number] of Object.entries(hands.counts())) {
            const [own, other] = [number - counts![name]!, others(name)]
            if (own !== other) fail('in LibreOffice', `${other} more of ${name} instead of ${own}`)
          }
        }
      } catch (error) {
        fail('saved', (error as Error).message)
      }
      const steps = undoAll(hands)
      const left = firstDifference(first, hands.state())
      if (left) fail('undone', left)
      const [old, now] = [original, await hands.save()].map(
        (bytes) => new Map(Array.from(partsOf(bytes), ([name, text]) => [name, text.replaceAll(HINTS, '')])),
      )
      const parting = partingOf(old!, now!, (name) => ALWAYS.test(name) || GROWING.test(name))
      if (parting) fail('undone and saved', parting)
      for (let step = 0; step < steps; step++) hands.redo()
      const missing = firstDifference(last, hands.state())
      if (missing) fail('done again', missing)
      undoAll(hands)
    }
  }

  return {
    extensions,
    kernels,
    limits: { seconds: 600, megabytes: 4096 },
    open: async (bytes, file) => ({ bytes, first: await open(new Uint8Array(bytes), file) }),
    checks: { typing: check(typing), moving: check(moving), undoing: check(undoing) },
  }
}
