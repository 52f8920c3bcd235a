import type { Env, MarkdownIt, StateCore } from 'markdown-it'
import { splitFrontMatter, type FrontMatter } from './front-matter'
import { headingsOf, type MarkdownHeading } from './headings'
import { countLineBreaks } from './line-breaks'
import { createMarkdownParser, type MarkdownParserOptions } from './parser'
import type { SourceRange } from './source-range'

/** Some blocks that follow each other: small enough to be shown by themselves. */
export interface MarkdownSection extends SourceRange {
  /** Its first line in the source, from 1. */
  readonly line: number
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

const minSectionLength = 3000

/** Reads the blocks of a document, but the inline text of its headings only: that takes a tenth of the time. */
export function readMarkdownStructure(source: string, options: MarkdownParserOptions = {}): MarkdownStructure {
  const frontMatter = splitFrontMatter(source)
  const bodyStart = frontMatter?.range.end ?? 0
  const linesBefore = countLineBreaks(source, bodyStart)
  const body = frontMatter?.body ?? source
  const env: StructureEnvironment = { blocks: [] }
  const headings = headingsOf(structureParser(options).parse(body, env), linesBefore)
  return {
    frontMatter,
    headings,
    sections: groupBlocks(source, bodyStart, linesBefore, env.blocks, headings),
    references: env.references,
  }
}

/** The outline of a document, with the ids that its headings have in the preview. */
export function extractMarkdownHeadings(source: string, options?: MarkdownParserOptions): readonly MarkdownHeading[] {
  return readMarkdownStructure(source, options).headings
}

interface StructureEnvironment extends Env {
  /** First lines of the top blocks, from 0 in the body. */
  readonly blocks: number[]
}

const parsers = new Map<string, MarkdownIt>()

function structureParser(options: MarkdownParserOptions): MarkdownIt {
  const { allowHtml, breaks, linkify, typographer, attrs, cjkFriendly, math } = options
  const settings = { allowHtml, breaks, linkify, typographer, attrs, cjkFriendly, math }
  const key = JSON.stringify(settings)
  let parser = parsers.get(key)
  if (!parser) {
    parser = createMarkdownParser(settings)
    parser.core.ruler.after('block', 'qrn_structure', keepStructure)
    parsers.set(key, parser)
  }
  return parser
}

function keepStructure(state: StateCore): void {
  const { blocks } = state.env as StructureEnvironment
  for (const { level, nesting, map } of state.tokens) if (level === 0 && nesting >= 0 && map) blocks.push(map[0])
  state.tokens = state.tokens.filter(
    ({ type }, index, tokens) =>
      type.startsWith('heading_') || (type === 'inline' && tokens[index - 1]?.type === 'heading_open'),
  )
}

function groupBlocks(
  source: string,
  bodyStart: number,
  linesBefore: number,
  blocks: readonly number[],
  headings: readonly MarkdownHeading[],
): MarkdownSection[] {
  const sections: MarkdownSection[] = []
  let start = bodyStart
  let line = 0
  let headingsBefore = 0
  const close = (end: number) => {
    if (end <= start) return
    sections.push({ start, end, line: line + 1 + linesBefore, headingsBefore })
    start = end
  }
  const lineStart = lineStartsFrom(source, bodyStart)
  for (const block of blocks) {
    const offset = lineStart(block)
    if (offset - start < minSectionLength) continue
    close(offset)
    line = block
    while (headingsBefore < headings.length && headings[headingsBefore]!.line < line + 1 + linesBefore) headingsBefore++
  }
  close(source.length)
  return sections
}

/** Offsets of lines that are asked for in rising order. */
function lineStartsFrom(source: string, bodyStart: number): (line: number) => number {
  const breaks = /\r\n|\r|\n/g
  breaks.lastIndex = bodyStart
  let line = 0
  let offset = bodyStart
  return (wanted) => {
    while (line < wanted && breaks.test(source)) {
      offset = breaks.lastIndex
      line++
    }
    return offset
  }
}
