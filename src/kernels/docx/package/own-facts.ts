import { decodeXmlEntities, attributeText, escapeXml10Text, OpenXmlPackage, PackageEditor } from '@/ooxml'
import {
  type AuthorIdentity,
  authorNameAt,
  type CitationLibrary,
  type CitationSource,
  type CommentReply,
  type ContentControl,
  type ContentControlBinding,
  contentControlText,
  type InlineNode,
  childrenOf,
  paraIdOfBlockId,
  type RevisionProvenance,
  type TableBlock,
  type WordBlock,
  type WordDocument,
} from '@/word/model'
import { controlNumber } from '../write/control'
import { extraFields } from '../write/sources'

/**
 * What the format has no place for stands as JSON in a Custom XML item of our own. Its entries are found by what the
 * package itself says, so that a file edited elsewhere loses only the facts of what changed.
 */

export const FACTS_NAMESPACE = 'urn:quarnel:word-facts'

interface BlockFacts {
  readonly clientKey?: string
  readonly semanticField?: unknown
  readonly viewState?: unknown
}

export interface OwnFacts {
  readonly version: 1
  readonly identities?: readonly AuthorIdentity[]
  /** Who made a comment or change, by the name and time that the package gives. */
  readonly authors?: Readonly<Record<string, string>>
  readonly provenance?: Readonly<Record<string, RevisionProvenance>>
  /** By the comment's number. */
  readonly comments?: Readonly<Record<string, Pick<CommentReply, 'externalId' | 'suggestion' | 'marker'>>>
  /** Tables, rows and cells by their kind and the first paragraph in them. */
  readonly blocks?: Readonly<Record<string, BlockFacts>>
  /** Client keys of sections by their place. */
  readonly sections?: Readonly<Record<string, string>>
  readonly controls?: Readonly<Record<string, Pick<ContentControl, 'binding' | 'placeholder'>>>
  /** What the package can't say about cited works, by their ids. */
  readonly sources?: Readonly<Record<string, Readonly<Record<string, unknown>>>>
  readonly citations?: Pick<CitationLibrary, 'locale'>
}

const stampKey = (name: string, date: string | undefined) => `${name}\n${date ?? ''}`

const firstParagraph = (blocks: readonly WordBlock[]): string | undefined => {
  const [first] = blocks
  if (first?.type === 'table') return firstParagraph(first.rows.flatMap((row) => row.cells[0]?.blocks ?? []))
  return first && (paraIdOfBlockId(first.id) ?? first.id)
}

const present = <T extends object>(record: T): T | undefined => (Object.keys(record).length > 0 ? record : undefined)

const pick = <T extends object, Key extends keyof T>(record: T, ...keys: readonly Key[]) =>
  present(Object.fromEntries(keys.flatMap((key) => (record[key] === undefined ? [] : [[key, record[key]]]))))

/** Visits all tables, rows and cells with the keys by which they are found again. */
function visitTables(blocks: readonly WordBlock[], visit: (holder: BlockFacts, key: string) => void): void {
  for (const block of blocks) {
    if (block.type !== 'table') continue
    visit(block, `table ${firstParagraph([block])}`)
    for (const row of block.rows) {
      visit(row, `row ${firstParagraph(row.cells[0]?.blocks ?? [])}`)
      for (const cell of row.cells) {
        visit(cell, `cell ${firstParagraph(cell.blocks)}`)
        visitTables(cell.blocks, visit)
      }
    }
  }
}

const BINDING = ['key', 'valueType', 'format', 'region', 'condition', 'sensitive'] as const

function citationFacts({ sources = [], locale }: Partial<CitationLibrary> = {}): Pick<
  OwnFacts,
  'sources' | 'citations'
> {
  const extras = (sources as readonly CitationSource[]).flatMap((source) => {
    const fields = extraFields(source)
    return Object.keys(fields).length > 0 ? [[source.id, fields]] : []
  })
  return { sources: Object.fromEntries(extras), citations: locale === undefined ? {} : { locale } }
}

/** What such a control asks is read from its text. */
const showsItsQuestion = (document: WordDocument, control: ContentControl) =>
  control.importedShowingPlaceholder && control.placeholder === contentControlText(document, control)

/** Nothing when the package says everything itself. */
export function collectFacts(document: WordDocument, commentNumber: (id: string) => string): OwnFacts | undefined {
  const { authorIdentities: identities = [], comments, revisions, contentControls, sections } = document
  const known = new Map(identities.map((one) => [one.actorId, one]))
  const used = new Set<string>()
  const authors: Record<string, string> = {}
  const provenance: Record<string, RevisionProvenance> = {}
  const stamp = (author: string | undefined, date: string | undefined) => {
    if (author === undefined || !known.has(author)) return
    const name = authorNameAt(identities, author, date === undefined ? undefined : Date.parse(date)) ?? author
    used.add(author)
    authors[stampKey(name, date)] = author
  }
  const commentFacts: Record<string, object> = {}
  for (const thread of comments) {
    for (const one of [thread, ...(thread.replies ?? [])]) {
      stamp(
        one.author,
        one.createdAt === undefined ? undefined : new Date(one.createdAt).toISOString().replace('.000Z', 'Z'),
      )
      const facts = pick(one, 'externalId', 'suggestion', 'marker')
      if (facts) commentFacts[commentNumber(one.id)] = facts
    }
  }
  for (const { author, date, provenance: origin } of revisions) {
    stamp(author, date)
    if (origin)
      provenance[stampKey(authorNameAt(identities, author ?? '', Date.parse(date ?? '')) ?? author ?? '', date)] =
        origin
  }
  const blocks: Record<string, BlockFacts> = {}
  visitTables(document.blocks, (holder, key) => {
    const facts = pick(holder, 'clientKey', 'semanticField', 'viewState')
    if (facts) blocks[key] = facts
  })
  const controls: Record<string, object> = {}
  for (const control of contentControls) {
    const { id, binding } = control
    const own = binding && pick(binding, ...BINDING)
    const placeholder = showsItsQuestion(document, control) ? undefined : control.placeholder
    if (own || placeholder !== undefined)
      controls[controlNumber(id)] = { ...(own && { binding: own }), ...(placeholder !== undefined && { placeholder }) }
  }
  const facts = {
    identities: identities.filter((one) => used.has(one.actorId)),
    authors,
    provenance,
    comments: commentFacts,
    blocks,
    sections: Object.fromEntries(
      sections.flatMap(({ clientKey }, index) => (clientKey === undefined ? [] : [[index, clientKey]])),
    ),
    controls,
    ...citationFacts(document.citationLibrary),
  }
  const kept = Object.fromEntries(Object.entries(facts).filter(([, value]) => Object.keys(value).length > 0))
  return present(kept) && ({ version: 1, ...kept } as OwnFacts)
}

export const writeFacts = (facts: OwnFacts) =>
  `<?xml version="1.0" encoding="UTF-8" standalone="yes"?>\n<facts xmlns="${FACTS_NAMESPACE}">${escapeXml10Text(JSON.stringify(facts))}</facts>`

/** The part that holds the facts, if the package has one. */
export function factsPart(file: OpenXmlPackage): { readonly id: string; readonly path: string } | undefined {
  const { mainPart } = file
  for (const { id, kind, partPath } of mainPart === undefined ? [] : file.loadRelationships(mainPart)) {
    if (kind === 'customXml' && partPath && file.load(partPath)?.includes(`"${FACTS_NAMESPACE}"`))
      return { id, path: partPath }
  }
  return undefined
}

/** Unreadable facts are none: the document itself is whole without them. */
export function readFacts(file: OpenXmlPackage): OwnFacts | undefined {
  const part = factsPart(file)
  const text = part && />([^<]*)<\/(?:[\w.-]+:)?facts>/.exec(file.load(part.path) ?? '')?.[1]
  if (!text) return undefined
  try {
    const facts = JSON.parse(decodeXmlEntities(text)) as OwnFacts
    return facts.version === 1 ? facts : undefined
  } catch {
    return undefined
  }
}

/** The document with its facts, as far as what they are about is still there. */
export function applyFacts(document: WordDocument, facts: OwnFacts | undefined): WordDocument {
  if (!facts) return document
  const { comments: commentFacts = {}, blocks: blockFacts = {}, controls = {}, sections = {}, provenance = {} } = facts
  const { citationLibrary: library } = document
  const withBlockFacts = <Holder extends object>(holder: Holder, key: string): Holder =>
    blockFacts[key] ? { ...holder, ...blockFacts[key] } : holder
  const table = (block: TableBlock): TableBlock => ({
    ...withBlockFacts(block, `table ${firstParagraph([block])}`),
    rows: block.rows.map((row) => ({
      ...withBlockFacts(row, `row ${firstParagraph(row.cells[0]?.blocks ?? [])}`),
      cells: row.cells.map((cell) => ({
        ...withBlockFacts(cell, `cell ${firstParagraph(cell.blocks)}`),
        blocks: cell.blocks.map((inner) => (inner.type === 'table' ? table(inner) : inner)),
      })),
    })),
  })
  const hasProvenance = Object.keys(provenance).length > 0
  const nodes = (list: readonly InlineNode[]): readonly InlineNode[] =>
    list.map((node) => {
      const children = childrenOf(node)
      if (!children) return node
      const origin = node.type === 'revision' ? provenance[stampKey(node.author ?? '', node.date)] : undefined
      return { ...node, children: nodes(children), ...(origin && { provenance: origin }) } as InlineNode
    })
  const hasBlockFacts = Object.keys(blockFacts).length > 0
  const withComment = <Comment extends CommentReply>(comment: Comment): Comment => ({
    ...comment,
    ...commentFacts[comment.sourceId ?? ''],
  })
  return {
    ...document,
    ...(library && {
      citationLibrary: {
        ...library,
        ...facts.citations,
        sources: library.sources.map((source) => ({ ...source, ...facts.sources?.[String(source.id)] })),
      },
    }),
    blocks: document.blocks.map((block) => {
      if (block.type === 'table' && hasBlockFacts) return table(block)
      return block.type === 'paragraph' && hasProvenance ? { ...block, children: nodes(block.children) } : block
    }),
    comments: document.comments.map((thread) => ({
      ...withComment(thread),
      ...(thread.replies && { replies: thread.replies.map(withComment) }),
    })),
    revisions: document.revisions.map((one) => {
      const origin = provenance[stampKey(one.author ?? '', one.date)]
      return origin ? { ...one, provenance: origin } : one
    }),
    sections: document.sections.map((one, index) =>
      sections[index] === undefined ? one : { ...one, clientKey: sections[index] },
    ),
    contentControls: document.contentControls.map((one) => {
      const own = controls[one.id]
      const binding: ContentControlBinding | undefined = own?.binding && { ...one.binding, ...own.binding }
      return own ? { ...one, ...own, ...(binding && { binding }) } : one
    }),
  }
}

export interface RestoredAuthors {
  readonly changed: boolean
  readonly identities: readonly AuthorIdentity[]
  readonly bytes: Uint8Array
}

type Rename = (author: string, date: string | undefined) => string | undefined

/** Gives each comment and change in a part's text the author that `rename` finds for it. */
const renameAuthors = (text: string, rename: Rename) =>
  text.replace(/<[^<>]*\s(?:[\w.-]+:)?author="([^"]*)"[^<>]*>/g, (tag, written: string) => {
    const date = /\s(?:[\w.-]+:)?date="([^"]*)"/.exec(tag)?.[1]
    const author = rename(decodeXmlEntities(written), date)
    return author === undefined ? tag : tag.replace(`author="${written}"`, () => `author="${attributeText(author)}"`)
  })

/** People by a name that is theirs alone, and the only one they have had: it tells who they are without a date. */
function ownersOfNames({ identities = [] }: OwnFacts): Map<string, string> {
  const all = identities.flatMap(({ names }) => names.map(({ name }) => name))
  const isOwn = (name: string) => all.indexOf(name) === all.lastIndexOf(name)
  return new Map(
    identities.flatMap(({ actorId, names: [first, ...others] }) =>
      first && others.length === 0 && isOwn(first.name) ? [[first.name, actorId]] : [],
    ),
  )
}

/** The types of parts with text, comments or notes. */
const TEXTS = /wordprocessingml|ms-word\.document/

function renameIn(editor: PackageEditor, rename: Rename, except?: string): boolean {
  let changed = false
  for (const path of editor.paths(/\.xml$/i)) {
    const text = path === except || !TEXTS.test(editor.contentType(path)) ? undefined : editor.text(path)
    const next = text && renameAuthors(text, rename)
    if (!next || next === text) continue
    editor.write(path, next)
    changed = true
  }
  return changed
}

/** Puts the ids of known people in the place of their names, where these still are what they were. */
export function restoreAuthorIdentity(bytes: Uint8Array): RestoredAuthors {
  const file = new OpenXmlPackage(bytes)
  const facts = readFacts(file)
  const { authors, identities = [] } = facts ?? {}
  if (!facts || !authors) return { changed: false, identities, bytes }
  const owners = ownersOfNames(facts)
  const editor = new PackageEditor(file, undefined)
  const changed = renameIn(editor, (name, date) => authors[stampKey(name, date)] ?? owners.get(name))
  return { changed, identities, bytes: changed ? editor.finish() : bytes }
}

/**
 * Gives what is copied from such a file the people's names back, which other programs show. Nothing for a file without
 * ids.
 */
export class AuthorNames {
  private constructor(private readonly rename: Rename) {}

  static of(file: OpenXmlPackage): AuthorNames | undefined {
    const facts = readFacts(file)
    if (!facts?.authors) return undefined
    const names = new Map(Array.from(ownersOfNames(facts), ([name, actorId]) => [actorId, name]))
    for (const [stamp, actorId] of Object.entries(facts.authors)) {
      const [name, date] = stamp.split('\n')
      names.set(stampKey(actorId, date), name!)
    }
    return new AuthorNames((actorId, date) => names.get(stampKey(actorId, date)) ?? names.get(actorId))
  }

  inText(text: string): string {
    return renameAuthors(text, this.rename)
  }

  /** True when there was one to give back. */
  inParts(editor: PackageEditor, except?: string): boolean {
    return renameIn(editor, this.rename, except)
  }
}
