import { OpenXmlPackage, withoutForbiddenCharacters } from '@/ooxml'
import { KernelFailure } from '@/kernels/frame'
import {
  changesOfMark,
  childrenOf,
  type CommentReply,
  collectCommentAnchors,
  findAuthorIdentity,
  type InlineNode,
  inlineNodeLength,
  walkBlocks,
  type WordBlock,
  type WordDocument,
  type WordRevision,
} from '@/word/model'
import { isMarkedBeside } from '../edit/side-changes'
import { timeOf } from '../read/comments'
import { childrenNamed, descendants, isOn, parseElement, type XmlElement } from '../xml/element'

/** What may hold marks of a review beside the main part, by how that names it. */
const CONTENT: ReadonlySet<string> = new Set(['header', 'footer', 'footnotes', 'endnotes', 'styles', 'numbering'])
const MARKS =
  /<(?:[\w.-]+:)?(commentRangeStart|commentReference|ins|del|moveFrom|moveTo|cellIns|cellDel|cellMerge|\w+Change)\b([^>]*)>/g

/** Changes inside these are read as one of the whole list or equation, which may be of another kind than its marks. */
const WHOLE = /<(?:[\w.-]+:)?(numPr|oMath)\b[^>]*>[\s\S]*?<\/(?:[\w.-]+:)?\1>/g

const kindOf = (name: string): WordRevision['type'] =>
  /^(?:ins|moveTo|cellIns)$/.test(name) ? 'insert' : /^(?:del|moveFrom|cellDel)$/.test(name) ? 'delete' : 'format'

/** Spaces, marks and objects come out differently. */
const lettersOf = (text: string): string => text.replaceAll(/[^\p{L}\p{N}]/gu, '')

/** In place of a date: marks round nothing are no change that anybody sees, and aren't written. */
const NOTHING = ''

/** Whether no letter is missing; there may be more, such as those of a table in a comment. */
function holdsInOrder(text: string, wanted: string): boolean {
  let at = 0
  for (let index = 0; index < text.length && at < wanted.length; index++) if (text[index] === wanted[at]) at++
  return at === wanted.length
}

/** With that of equations. */
const writtenText = ({ name, text, children }: XmlElement): string =>
  name === 'w:t' || name === 'm:t' ? text : children.map(writtenText).join('')

const attributesOf = (markup: string): Readonly<Record<string, string>> =>
  parseElement(`<a${markup.replace(/\/$/, '').replaceAll(/\s[\w.-]+:(?=[\w.-]+\s*=)/g, ' ')}/>`).attributes

/** A package with the document that it holds. */
interface Reviewed {
  readonly file: OpenXmlPackage
  readonly document: WordDocument
}

/**
 * A last look at a file before it leaves: no comment, answer or tracked change of the document may be missing, or said by
 * somebody else. What was wrong with the opened file already doesn't count, or nobody could save it. Reads only what was
 * written. `numberOf` gives a comment's id in the package.
 */
export function auditReview(
  bytes: Uint8Array,
  document: WordDocument,
  numberOf: (commentId: string) => string,
  opened?: Reviewed,
): void {
  if (document.comments.length === 0 && !document.revisions.some(isPending)) return
  const faults = faultsOf({ file: new OpenXmlPackage(bytes), document }, numberOf)
  if (faults.length === 0) return
  const known = new Set(opened && faultsOf(opened, numberOf))
  const fault = faults.find((one) => !known.has(one))
  if (fault !== undefined) throw new KernelFailure('ReviewLost', `Review export validation failed: ${fault}`)
}

const isPending = ({ status }: WordRevision): boolean => status === 'pending'

function faultsOf({ file, document }: Reviewed, numberOf: (commentId: string) => string): readonly string[] {
  const faults: string[] = []
  const { anchored, changes } = readMarks(file)
  const namesOf = (author = ''): readonly string[] =>
    [author, ...(findAuthorIdentity(document.authorIdentities, author)?.names.map(({ name }) => name) ?? [])].map(
      withoutForbiddenCharacters,
    )
  let dates: ReadonlyMap<string, ReadonlySet<string | undefined>> | undefined
  for (const change of document.revisions.filter(isPending)) {
    const { id, type, author, date, note, headerFooter } = change
    const isThere = (when: string | undefined) =>
      namesOf(author).some((name) => changes.has(changeKey(type, name, when)))
    if (isThere(date)) continue
    // Links and tables beside the body lose such marks once their text is written anew.
    if ((note || headerFooter) && !isMarkedBeside(change, document)) continue
    dates ??= datesOfMarks(document.blocks)
    const marks = [...(dates.get(id) ?? [])]
    const isEmpty = marks.length > 0 && marks.every((date) => date === NOTHING)
    if (!isEmpty && !marks.some(isThere)) faults.push(`missing revision/reviewer metadata: ${id}`)
  }
  if (document.comments.length === 0) return faults

  const { records, facts } = readRecords(file)
  const paragraphOf = (record: XmlElement) => descendants(record, 'w:p').at(-1)?.attributes['w14:paraId'] ?? ''
  const check = (comment: CommentReply): string | undefined => {
    const record = records.get(numberOf(comment.id))
    if (!record) {
      faults.push(`missing comment identity: ${comment.id}`)
      return undefined
    }
    const { 'w:author': author = '', 'w:date': date } = record.attributes
    if (!namesOf(comment.author).includes(author)) faults.push(`reviewer changed: ${comment.id}`)
    const isDated = !comment.undated && comment.createdAt !== undefined && !comment.dateUtc
    if (isDated && !isSameTime(timeOf(date), comment.createdAt)) faults.push(`discussion date changed: ${comment.id}`)
    if (!holdsInOrder(lettersOf(writtenText(record)), lettersOf(comment.text))) {
      faults.push(`discussion text changed: ${comment.id}`)
    }
    return paragraphOf(record)
  }
  const anchors = collectCommentAnchors(document.blocks)
  for (const thread of document.comments) {
    const key = check(thread)
    if (key === undefined) continue
    if (anchors.has(thread.id) && !anchored.has(numberOf(thread.id))) {
      faults.push(`discussion has no visible anchor: ${thread.id}`)
    }
    if ((facts.get(key)?.isDone ?? false) !== (thread.resolved ?? false)) {
      faults.push(`discussion resolution changed: ${thread.id}`)
    }
    for (const reply of thread.replies ?? []) {
      const replyKey = check(reply)
      if (replyKey !== undefined && facts.get(replyKey)?.parent !== key) {
        faults.push(`reply lost its parent: ${reply.id}`)
      }
    }
  }
  return faults
}

/** When each part of a change was made. Its record knows the first only, which may be gone while others are left. */
function datesOfMarks(blocks: readonly WordBlock[]): ReadonlyMap<string, ReadonlySet<string | undefined>> {
  const found = new Map<string, Set<string | undefined>>()
  const add = (id: string | undefined, date: string | undefined) => {
    if (id !== undefined) found.set(id, (found.get(id) ?? new Set()).add(date))
  }
  const visit = (nodes: readonly InlineNode[]) => {
    for (const node of nodes) {
      if (node.type === 'revision') add(node.revisionId, inlineNodeLength(node) > 0 ? node.date : NOTHING)
      if (node.type === 'inlineDrawing') for (const { textBlocks = [] } of node.elements) walkBlocks(textBlocks, record)
      visit(childrenOf(node) ?? [])
    }
  }
  const record = (block: WordBlock) => {
    if (block.type === 'table') {
      for (const { revision, cells } of block.rows) {
        for (const mark of [revision, ...cells.map((cell) => cell.revision)]) {
          for (const one of changesOfMark(mark)) add(one.id, one.date)
        }
      }
    } else if (block.type === 'paragraph') {
      for (const one of changesOfMark(block.markRevision)) add(one.id, one.date)
      visit(block.children)
    }
  }
  walkBlocks(blocks, record)
  return found
}

/** Seconds are all that some dates tell. */
const isSameTime = (a: number | undefined, b: number | undefined): boolean =>
  a !== undefined && b !== undefined && Math.abs(a - b) < 1000

const changeKey = (type: WordRevision['type'], author: string, date: string | undefined) =>
  JSON.stringify([type, author, timeOf(date) ?? null])

function readMarks(file: OpenXmlPackage) {
  const anchored = new Set<string>()
  const changes = new Set<string>()
  const seen = new Set<string>()
  const mainPart = file.mainPart!
  const others = file.loadRelationships(mainPart).filter(({ kind }) => CONTENT.has(kind))
  for (const path of new Set([mainPart, ...others.map(({ partPath }) => partPath)])) {
    const xml = (path !== undefined && file.load(path)) || ''
    for (const [whole] of xml.matchAll(WHOLE)) {
      for (const [, , attributes = ''] of whole.matchAll(MARKS)) {
        const { author = '', date } = attributesOf(attributes)
        for (const type of ['insert', 'delete', 'format'] as const) changes.add(changeKey(type, author, date))
      }
    }
    for (const [markup, name = '', attributes = ''] of xml.matchAll(MARKS)) {
      if (name.startsWith('comment')) anchored.add(/\bid\s*=\s*["']([^"']*)/.exec(attributes)?.[1] ?? '')
      else {
        // Runs of one change say the same but for their numbers.
        const said = markup.replace(/\bid\s*=\s*["'][^"']*["']/, '')
        if (seen.has(said)) continue
        seen.add(said)
        const { author = '', date } = attributesOf(attributes)
        changes.add(changeKey(kindOf(name), author, date))
      }
    }
  }
  return { anchored, changes }
}

function readRecords(file: OpenXmlPackage) {
  const rootOf = (kind: string) => {
    const path = file.relatedPart(file.mainPart!, kind)
    const source = path && file.load(path)
    return source ? parseElement(source) : undefined
  }
  const records = new Map<string, XmlElement>()
  for (const record of childrenNamed(rootOf('comments'), 'w:comment')) {
    const { 'w:id': id = '' } = record.attributes
    if (!records.has(id)) records.set(id, record)
  }
  const facts = new Map(
    childrenNamed(rootOf('commentsExtended'), 'w15:commentEx').map(({ attributes }) => [
      attributes['w15:paraId'] ?? '',
      { parent: attributes['w15:paraIdParent'], isDone: isOn(attributes['w15:done'] ?? '0') },
    ]),
  )
  return { records, facts }
}
