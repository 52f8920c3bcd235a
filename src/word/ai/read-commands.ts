import { type AiCommand, type AiCommandInput, aiError, aiReadCommand } from '@/core/ai'
import {
  buildChapterIndex,
  compileFindQuery,
  findBlock,
  type FindOptions,
  headerFooterVariant,
  type WordBlock,
  type WordDocument,
} from '@/word/model'
import type { WordEditorController } from '../session'
import { blockDetails, readingText, type RowWindow } from './block-records'
import { contextLists } from './context'
import { flag, listOf, name, names, oneOf, text, whole } from './schemas'

const usualCharacters = 24_000
const usualEntries = 50
const scopes = ['body', 'header', 'footer', 'footnote', 'endnote'] as const
type Scope = (typeof scopes)[number]

const invalid = (message: string, path: string) => aiError('InvalidArgument', message, { path })

interface TextRequest extends AiCommandInput {
  readonly headingId?: string
  readonly from?: string
  readonly to?: string
  readonly maxChars?: number
  readonly cursor?: string
}

/** The blocks that a reading asks for: all, a stretch, or a heading with what stands below it. */
function blocksToRead(document: WordDocument, { headingId, from, to }: TextRequest): readonly WordBlock[] {
  const { blocks } = document
  const indexOf = (id: string, path: string) => {
    const index = blocks.findIndex((block) => block.id === id)
    if (index < 0) throw invalid(`${path} names no block of the body: ${id}.`, path)
    return index
  }
  if (headingId === undefined) {
    const first = from === undefined ? 0 : indexOf(from, 'from')
    return blocks.slice(first, to === undefined ? undefined : indexOf(to, 'to') + 1)
  }
  const { index } = buildChapterIndex(document)
  const place = index.chapters.findIndex(({ headingBlockId }) => headingBlockId === headingId)
  if (place < 0) throw invalid(`headingId names no heading: ${headingId}.`, 'headingId')
  const { level } = index.chapters[place]!
  const after = index.chapters.slice(place + 1).find((chapter) => chapter.level <= level)
  const end = after?.headingBlockId === undefined ? undefined : indexOf(after.headingBlockId, 'headingId')
  return blocks.slice(indexOf(headingId, 'headingId'), end)
}

function readText(document: WordDocument, request: TextRequest) {
  const entries = readingText(document, blocksToRead(document, request))
  const start = request.cursor === undefined ? 0 : entries.findIndex(({ id }) => id === request.cursor)
  if (start < 0) throw invalid('The cursor’s block is gone. Restart without cursor.', 'cursor')
  const blocks: unknown[] = []
  let characters = 0
  let index = start
  for (; index < entries.length && !(blocks.length && characters >= (request.maxChars ?? usualCharacters)); index++) {
    blocks.push(entries[index])
    characters += entries[index]!.text.length
  }
  const truncated = index < entries.length
  return { blocks, characters, total: entries.length, truncated, ...(truncated && { nextCursor: entries[index]!.id }) }
}

interface FindRequest extends AiCommandInput, FindOptions {
  readonly query: string
  readonly limit?: number
  readonly scopes?: readonly Scope[]
  readonly preview?: boolean
}

/** Texts outside of the body, each with what says where it stands. */
function* otherTexts(document: WordDocument, wanted: ReadonlySet<string>) {
  for (const { id: sectionId, ...section } of document.sections) {
    for (const kind of ['header', 'footer'] as const) {
      if (!wanted.has(kind)) continue
      for (const variant of ['default', 'first', 'even'] as const) {
        const { text: content } = headerFooterVariant(section[kind], variant)
        if (content) yield { text: content, place: { scope: kind, part: { sectionId, kind, variant } } }
      }
    }
  }
  for (const kind of ['footnote', 'endnote'] as const) {
    if (!wanted.has(kind)) continue
    for (const { id, text: content } of document[`${kind}s`])
      yield { text: content, place: { scope: kind, [`${kind}Id`]: id } }
  }
}

function find(controller: WordEditorController, request: FindRequest) {
  const { query, limit = usualEntries, preview } = request
  const searched = request.scopes ?? scopes
  const wanted = new Set<string>(searched)
  const body = wanted.has('body') ? controller.findMatches(query, request, limit) : undefined
  const matches: object[] = (body?.matches ?? []).map(({ blockId, start, end, text: found, preview: around }) => ({
    scope: 'body',
    blockId,
    start,
    end,
    text: found,
    ...(preview && { preview: around }),
  }))
  let total = body?.total ?? 0
  const expression = compileFindQuery(query, request)
  for (const { text: content, place } of otherTexts(controller.getDocument(), wanted)) {
    for (const { index, 0: found } of content.matchAll(expression)) {
      total++
      if (matches.length >= limit) continue
      const around = content.slice(Math.max(0, index - 32), index + found.length + 48)
      matches.push({
        ...place,
        start: index,
        end: index + found.length,
        text: found,
        ...(preview && { preview: around }),
      })
    }
  }
  const truncated = total > matches.length
  const hint = 'Narrow the query or raise `limit`; `total` counts every match in the document.'
  return { total, truncated, scopes: searched, matches, ...(truncated && { hint }) }
}

/** The commands by which connected applications read a Word document. */
export function wordReadCommands<Context>(
  controller: WordEditorController,
  reveal: ((blockId: string) => unknown) | undefined,
): AiCommand<Context>[] {
  const read = aiReadCommand<Context>
  const document = () => controller.getDocument()
  return [
    read('context.get', {
      title: 'Describe the document',
      description: 'Revision, access and the lists named in include, such as styles, tables or comments.',
      optional: {
        include: listOf({ enum: Object.keys(contextLists) }, 'Lists to read.'),
        from: whole('Entry to begin with.'),
        limit: whole('Most entries of each list.', 1, 500),
      },
      run({ include = [], from = 0, limit = usualEntries }, { context }) {
        const lists = (include as readonly string[]).map((key) => {
          const items = contextLists[key]!(controller)
          const page = items.slice(from as number, (from as number) + (limit as number))
          const next = (from as number) + page.length
          return [key, { items: page, total: items.length, from, ...(next < items.length && { nextFrom: next }) }]
        })
        return { ...context, selection: controller.getSelection(), ...Object.fromEntries(lists) }
      },
    }),
    read('document.text.get', {
      title: 'Read the document',
      description: 'The body as blocks of text: all of it, a stretch, or the section below a heading.',
      group: 'text',
      optional: {
        headingId: name('Heading whose section is read; document.structure.get lists them.'),
        from: name('First block.'),
        to: name('Last block.'),
        maxChars: whole('Characters after which the answer ends with a block.', 1),
        cursor: text('The nextCursor of the answer before.'),
      },
      run: (request) => readText(document(), request),
    }),
    read('document.structure.get', {
      title: 'Read the outline',
      description: 'The headings with their levels, in order.',
      group: 'text',
      run: () => ({ headings: controller.getOutline() }),
    }),
    read('block.get', {
      title: 'Read blocks',
      description: 'Paragraphs with their formats, and tables with their rows and cells.',
      group: 'text',
      required: { blockIds: names('Paragraphs and tables.') },
      optional: { rowFrom: whole('First row of tables.'), rowLimit: whole('Most rows.', 1) },
      run: (request) => ({
        blocks: blockDetails(document(), request.blockIds as readonly string[], request as RowWindow),
      }),
    }),
    read('text.find', {
      title: 'Find text',
      description: 'Matches in the body, headers, footers and notes.',
      group: 'text',
      required: { query: name('Text to find.') },
      optional: {
        matchCase: flag('Tells capital letters apart.'),
        wholeWord: flag('Only whole words.'),
        useRegExp: flag('The query is a regular expression.'),
        scopes: listOf({ enum: scopes }, 'Where to search; everywhere without it.'),
        limit: whole('Most matches.', 1, 500),
        preview: flag('Adds the text around each match.'),
      },
      run: (request) => find(controller, request as FindRequest),
    }),
    read('headerFooter.get', {
      title: 'Read headers and footers',
      description: 'Their texts, by section and kind of page.',
      group: 'text',
      optional: { sectionId: name('Only this section.'), kind: oneOf('Only these.', 'header', 'footer') },
      run({ sectionId, kind }) {
        const wanted = new Set(kind === undefined ? ['header', 'footer'] : [kind as string])
        const parts = [...otherTexts(document(), wanted)].map(({ text: content, place }) => ({
          ...place,
          text: content,
        }))
        return {
          parts: parts.filter(
            ({ part }) => sectionId === undefined || (part as { sectionId: string }).sectionId === sectionId,
          ),
        }
      },
    }),
    read('view.reveal', {
      title: 'Show a place',
      description: 'Scrolls the editor to a block.',
      group: 'navigation',
      required: { blockId: name('Block.') },
      unavailable: () => (reveal ? undefined : 'There is no editor on screen.'),
      run({ blockId }) {
        if (!findBlock(document(), blockId as string)) throw invalid(`Unknown block: ${String(blockId)}.`, 'blockId')
        reveal!(blockId as string)
        return { blockId, revealed: true }
      },
    }),
  ]
}
