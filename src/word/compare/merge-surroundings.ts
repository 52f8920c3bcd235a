import type { HeaderFooterMarkup, HeaderFooterRun, WordDocument, WordNote, WordSection } from '@/word/model'
import { alignItems } from './align-items'
import { contentJson } from './document-diff'
import { variants } from './run-redline'
import { wholeScope } from './scope'
import { similarity, Tokenizer } from './tokens'

type Part = 'header' | 'footer'
type Variant = (typeof variants)[keyof typeof variants]
type Lines = readonly HeaderFooterMarkup[]

/** What stands round the text and was changed in the other copy only. */
export interface TakenSurroundings {
  readonly headers: readonly {
    readonly section: number
    readonly part: Part
    readonly variant: Variant
    readonly lines: Lines
  }[]
  /** By the notes of the open document. */
  readonly notes: ReadonlyMap<string, Pick<WordNote, 'text' | 'body'>>
}

export function takenSurroundings(base: WordDocument, local: WordDocument, remote: WordDocument): TakenSurroundings {
  const isSameCount = [local, remote].every(({ sections }) => sections.length === base.sections.length)
  const headers = (isSameCount ? base.sections : []).flatMap((section, index) =>
    (['header', 'footer'] as const).flatMap((part) =>
      Object.values(variants).flatMap((variant) => {
        const [old, mine, theirs] = [section, local.sections[index]!, remote.sections[index]!].map(
          (one): Lines => one[part]?.[variant] ?? [],
        ) as [Lines, Lines, Lines]
        const [before, now, other] = [old, mine, theirs].map(contentJson)
        const lines = before === now && before !== other ? withObjects(theirs, mine) : undefined
        return lines ? [{ section: index, part, variant, lines }] : []
      }),
    ),
  )
  const notes = new Map<string, Pick<WordNote, 'text' | 'body'>>()
  for (const kind of ['footnotes', 'endnotes'] as const) {
    const [toLocal, toRemote] = [local, remote].map((document) => sameNotes(base[kind], document[kind]))
    for (const note of base[kind]) {
      const [mine, theirs] = [toLocal!.get(note), toRemote!.get(note)]
      if (!mine || !theirs || mine.text !== note.text || theirs.text === note.text) continue
      notes.set(mine.id, { text: theirs.text, ...(theirs.body && { body: theirs.body }) })
    }
  }
  return { headers, notes }
}

/** Pictures stay those of the open document, whose parts hold them. Nothing when they aren't the same ones. */
function withObjects(theirs: Lines, mine: Lines): Lines | undefined {
  const objectsOf = (lines: Lines) => lines.flatMap(({ runs }) => runs.filter(({ type }) => type === 'object'))
  const own = objectsOf(mine)
  if (theirs.some(({ table }) => table) || objectsOf(theirs).length !== own.length) return undefined
  return theirs.map((given, index) => {
    const { partPath: _, controls: __, markup: ___, ...line } = given
    const { partPath } = mine[index] ?? mine[0] ?? {}
    const runs = line.runs.map((run): HeaderFooterRun => (run.type === 'object' ? own.shift()! : run))
    return { ...line, runs, ...(partPath !== undefined && { partPath }) }
  })
}

const tokenizer = new Tokenizer(wholeScope, 'word')

function sameNotes(base: readonly WordNote[], notes: readonly WordNote[]): ReadonlyMap<WordNote, WordNote> {
  const steps = alignItems(base, notes, {
    keyOf: ({ text }) => text,
    likeness(a, b) {
      const value = similarity(tokenizer.text(a.text), tokenizer.text(b.text))
      return value > 0.5 ? value : undefined
    },
  })
  return new Map(
    steps.flatMap((step) =>
      step.kind === 'equal' || step.kind === 'changed' ? [[step.original, step.revised] as const] : [],
    ),
  )
}

export function withSurroundings(document: WordDocument, { headers, notes }: TakenSurroundings): WordDocument {
  const sections = document.sections.map((section, index) =>
    headers
      .filter((one) => one.section === index)
      .reduce<WordSection>(
        (next, { part, variant, lines }) => ({ ...next, [part]: { ...next[part], [variant]: lines } }),
        section,
      ),
  )
  const renewed = (all: readonly WordNote[]) => all.map((note) => ({ ...note, ...notes.get(note.id) }))
  return {
    ...document,
    ...(headers.length > 0 && { sections }),
    ...(notes.size > 0 && { footnotes: renewed(document.footnotes), endnotes: renewed(document.endnotes) }),
  }
}
