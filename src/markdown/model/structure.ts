import type { Env, MarkdownIt, StateCore } from 'markdown-it'
import { splitFrontMatter, type FrontMatter } from './front-matter'
import { HeadingIds, readHeadings, type MarkdownHeading, type ReadHeading } from './headings'
import { countLineBreaks } from './line-breaks'
import { createMarkdownParser, type MarkdownParserOptions } from './parser'
import type { SourceRange } from './source-range'
import { smallestChange } from './text-difference'

/** Some blocks that follow each other: small enough to be shown by themselves. */
export interface MarkdownSection extends SourceRange {
  /** Its first line in the source, from 1. */
  readonly line: number
  readonly lineBreaks: number
  /** How many headings of the document come before it. */
  readonly headingsBefore: number
}

/** What one must know of a whole document to show a part of it. */
export interface MarkdownStructure {
  readonly frontMatter: FrontMatter | undefined
  readonly headings: readonly MarkdownHeading[]
  readonly sections: readonly MarkdownSection[]
  /** Link targets that are defined anywhere in the text. */
  readonly references: Env['references']
}

/** A section as it reads by itself, wherever in the document it stands. */
interface ReadSection extends SourceRange {
  readonly lineBreaks: number
  readonly headings: readonly ReadHeading[]
  readonly references: Env['references']
}

/** So much text is read at a time, and more only when one block is longer. */
const partLength = 4000

/** Reads the blocks of a document part by part, and after an edit only the parts around it. */
export class StructureReading {
  private readonly parser: MarkdownIt
  private source = ''
  private sections: ReadSection[] = []

  constructor(options: MarkdownParserOptions = {}) {
    this.parser = createMarkdownParser(options)
    this.parser.core.ruler.after('block', 'qrn_structure', keepStructure)
  }

  /** Where reading stands. */
  get end(): number {
    return this.sections.at(-1)?.end ?? 0
  }

  /** Reads a text step by step. Whoever stops in between loses nothing of what was read. */
  *read(source: string): Generator<void, void> {
    const old = this.sections
    const change = smallestChange(this.source, source)
    const shift = source.length - this.source.length
    const bodyStart = splitFrontMatter(source)?.range.end ?? 0
    const touched = old.findIndex(({ end }) => end > change.start)
    // The block before an edit may go on into it.
    const kept = old.slice(0, Math.max((touched < 0 ? old.length : touched) - 1, 0))
    this.source = source
    this.sections = kept[0]?.start === bodyStart ? kept : []
    /** Where a section after the edit begins now. From there on everything reads as before. */
    const following = new Map<number, number>()
    for (const [index, { start }] of old.entries()) if (start >= change.end) following.set(start + shift, index)

    for (let start = this.sections.at(-1)?.end ?? bodyStart; start < source.length; start = this.end) {
      const next = following.get(start)
      if (next === undefined) {
        this.sections.push(this.readSection(start, following))
        yield
      } else {
        for (const section of old.slice(next)) {
          this.sections.push({ ...section, start: section.start + shift, end: section.end + shift })
        }
      }
    }
  }

  /** Up to a preferred end, else up to the last block that a part of the text holds, since that one may go on. */
  private readSection(start: number, preferredEnds: ReadonlyMap<number, unknown>): ReadSection {
    const source = this.source
    for (let length = partLength; ; length *= 2) {
      const isRest = start + length >= source.length
      const text = source.slice(start, isRest ? undefined : lastBlankLine(source, start, start + length))
      const { blocks, ...read } = this.parse(text)
      const [, ...ends] = blocks
      const preferred = ends.find((offset) => preferredEnds.has(start + offset))
      if (preferred !== undefined) return { start, end: start + preferred, ...this.parse(text.slice(0, preferred)) }
      const end = isRest ? text.length : ends.at(-1)
      if (end === undefined) continue
      const lineBreaks = countLineBreaks(text, end)
      const headings = isRest ? read.headings : read.headings.filter(({ line }) => line < lineBreaks)
      return { start, end: start + end, lineBreaks, headings, references: read.references }
    }
  }

  private parse(text: string) {
    const environment: StructureEnvironment = { blocks: [] }
    const headings = readHeadings(this.parser.parse(text, environment))
    return {
      blocks: offsetsOfLines(text, environment.blocks),
      headings,
      references: environment.references,
      lineBreaks: countLineBreaks(text),
    }
  }

  /** The structure of what has been read so far. */
  getStructure(): MarkdownStructure {
    const frontMatter = splitFrontMatter(this.source)
    const ids = new HeadingIds()
    const headings: MarkdownHeading[] = []
    const sections: MarkdownSection[] = []
    const references: Env['references'] = {}
    let line = 1 + countLineBreaks(this.source, frontMatter?.range.end ?? 0)
    for (const { start, end, lineBreaks, ...read } of this.sections) {
      sections.push({ start, end, line, lineBreaks, headingsBefore: headings.length })
      for (const { explicitId, ...heading } of read.headings) {
        headings.push({ ...heading, id: ids.next(heading.text, explicitId), line: line + heading.line })
      }
      // The first definition counts.
      for (const [name, target] of Object.entries(read.references ?? {})) references[name] ??= target
      line += lineBreaks
    }
    return { frontMatter, headings, sections, references }
  }
}

/** Reads the blocks of a document, but the inline text of its headings only: that takes a tenth of the time. */
export function readMarkdownStructure(source: string, options?: MarkdownParserOptions): MarkdownStructure {
  const reading = new StructureReading(options)
  for (const _ of reading.read(source));
  return reading.getStructure()
}

/** The outline of a document, with the ids that its headings have in the preview. */
export function extractMarkdownHeadings(source: string, options?: MarkdownParserOptions): readonly MarkdownHeading[] {
  return readMarkdownStructure(source, options).headings
}

interface StructureEnvironment extends Env {
  /** First lines of the top blocks, from 0. */
  readonly blocks: number[]
}

function keepStructure(state: StateCore): void {
  const { blocks } = state.env as StructureEnvironment
  for (const { level, nesting, map } of state.tokens) if (level === 0 && nesting >= 0 && map) blocks.push(map[0])
  state.tokens = state.tokens.filter(
    ({ type }, index, tokens) =>
      type.startsWith('heading_') || (type === 'inline' && tokens[index - 1]?.type === 'heading_open'),
  )
}

/** The end of the last blank line of a stretch, else its start. No link definition goes beyond a blank line. */
function lastBlankLine(source: string, start: number, limit: number): number {
  let found = start
  const blankLine = /(?:\r\n|\r|\n)[ \t]*(?:\r\n|\r(?!\n)|\n)/g
  for (const match of source.slice(start, limit).matchAll(blankLine)) found = start + match.index + match[0].length
  return found
}

/** Of lines in rising order. */
function offsetsOfLines(text: string, lines: readonly number[]): number[] {
  const breaks = /\r\n|\r|\n/g
  let passed = 0
  return lines.map((line) => {
    while (passed < line && breaks.test(text)) passed++
    return breaks.lastIndex
  })
}
