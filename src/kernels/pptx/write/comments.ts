/*
 * Writes the comments of slides and the list of their authors, in the classic form (`p:cmLst`) or
 * the newer threaded one (`p188:cmLst`). `writeComments` compares the wanted comments with those
 * it reads from the part and keeps the form that is there; for a first list, the kind of the
 * presentation's author part decides. `nameComments` looks up the relationship that
 * `writeComments` makes, so it has to run after it. Author ids of the newer form go through
 * `newerAuthorId` in both comments and author list, so that they match.
 */
import { isEqual } from '@/schema'
import { declaredPrefixes, EMU_PER_PIXEL, escapeXml10Text, tag } from '@/ooxml'
import type { PptxComment, PptxDocument, PptxSlide } from '@/presentation/model'
import { COMMENT_UNITS, DONE_EXTENSION, readComments } from '../read/comments'
import { EditablePart, type EditableElement, fragment, newElement } from '../xml/editable'
import { extensionFor, removeExtension } from './extensions'
import { nextPath } from './media'
import type { SaveContext } from './part-writer'
import { slideNumbers } from './presentation'

const TYPES = 'application/vnd.openxmlformats-officedocument.presentationml'
const HEAD = '<?xml version="1.0" encoding="UTF-8" standalone="yes"?>\n'
const THREADING = '{C676402C-5697-4E1C-873F-D02D1690AC5C}'

/**
 * Splits at the last colon, so an author id may contain colons itself: "3:12" gives "3" and "12".
 */
const splitId = (id: string): readonly [author: string, index: string] => {
  const colon = id.lastIndexOf(':')
  return [id.slice(0, colon), id.slice(colon + 1)]
}

/** By the clock here, with its distance from the world's. */
function localTime(date: string | undefined): { readonly dt?: string; readonly bias?: number } {
  if (!date?.endsWith('Z')) return { dt: date }
  const time = new Date(date)
  const bias = time.getTimezoneOffset()
  // With an offset of -120 minutes, 10:00Z becomes 12:00 without the "Z", and the bias of -120
  // lets a reader get back to 10:00Z. A date without "Z" is passed on as it is, with no bias.
  return { dt: new Date(time.getTime() - bias * 60_000).toISOString().slice(0, -1), bias }
}

function classicXml({ id, authorId = '0', x, y, text, date, done, parentId, index }: PptxComment): string {
  const [, number] = splitId(id)
  // Without an index, the number at the end of the id serves, or 1 if that isn't all digits.
  const idx = index ?? (/^\d+$/.test(number) ? Number(number) : 1)
  const parent = parentId === undefined ? undefined : splitId(parentId)
  const { dt, bias } = localTime(date)
  const answered = parent ? tag('p15:parentCm', { authorId: parent[0], idx: parent[1] }) : ''
  // Tests for undefined, not for zero, since a bias of 0 is a real one.
  const thread = parent || bias !== undefined ? tag('p15:threadingInfo', { timeZoneBias: bias ?? 0 }, answered) : ''
  const extensions =
    (thread && tag('p:ext', { uri: THREADING }, thread)) + (done ? tag('p:ext', { uri: DONE_EXTENSION }) : '')
  const place = { x: Math.round(x * COMMENT_UNITS), y: Math.round(y * COMMENT_UNITS) }
  return tag(
    'p:cm',
    { authorId, dt, idx },
    `${tag('p:pos', place)}<p:text>${escapeXml10Text(text)}</p:text>${extensions && `<p:extLst>${extensions}</p:extLst>`}`,
  )
}

/**
 * The same id gives the same result on each save, which lets comments and authors refer to each
 * other without a stored table. `>>> 0` keeps the hash within 32 unsigned bits, so 8 hex digits.
 * For "a": 5 × 33 + 97 = 262, hex 106, which gives {00000106-0000-4000-8000-000000000106}.
 */
const guid = (id: string) => {
  let hash = 5
  for (const letter of id) hash = (Math.imul(hash, 33) + letter.charCodeAt(0)) >>> 0
  const digits = hash.toString(16).padStart(8, '0').toUpperCase()
  return `{${digits}-0000-4000-8000-${digits.padStart(12, '0')}}`
}

/** Authors of the newer form have no plain numbers. */
const newerAuthorId = (id: string) => (id.startsWith('{') ? id : guid(`author ${id}`))

/**
 * Each line becomes a paragraph; an empty text still gives one, with an empty run.
 */
const bodyXml = (text: string) =>
  `<p188:txBody><a:bodyPr/><a:lstStyle/>${text
    .split('\n')
    .map((line) => `<a:p><a:r><a:rPr lang="en-US"/><a:t>${escapeXml10Text(line)}</a:t></a:r></a:p>`)
    .join('')}</p188:txBody>`

/** What comments of the newer form are about; without it, the file is a damaged one. */
function anchorXml(slideMarkup: string, slideNumber: string): string {
  const made = /<[\w.-]+:creationId\b[^>]*\sval="(\d+)"/.exec(slideMarkup)?.[1] ?? '0'
  return (
    '<pc:sldMkLst xmlns:pc="http://schemas.microsoft.com/office/powerpoint/2013/main/command"><pc:docMk/>' +
    `<pc:sldMk cId="${made}" sldId="${slideNumber}"/></pc:sldMkLst>`
  )
}

const placeXml = ({ x, y }: PptxComment) =>
  tag('p188:pos', { x: Math.round(x * EMU_PER_PIXEL), y: Math.round(y * EMU_PER_PIXEL) })

/** A comment of the newer form, made or changed in the place of what is there. */
function threaded(
  comment: PptxComment,
  old: EditableElement | undefined,
  before: PptxComment | undefined,
  replies: readonly EditableElement[],
  anchor: () => string,
): EditableElement {
  // Numbers come again when a file is opened again, and moments don't.
  const { id, authorId = '', date, text, done, extensionId = guid(`${id} ${date}`), parentId } = comment
  // An existing node is kept and just its differences are written below, so that what the model
  // doesn't know about it survives.
  const node =
    old ??
    fragment(
      tag(
        parentId === undefined ? 'p188:cm' : 'p188:reply',
        { id: extensionId, authorId: newerAuthorId(authorId), created: date?.replace(/Z$/, '') },
        (parentId === undefined ? anchor() + placeXml(comment) : '') + bodyXml(text),
      ),
    )
  if (parentId === undefined && before && (before.x !== comment.x || before.y !== comment.y)) {
    const place = fragment(placeXml(comment))
    const known = node.child('p188:pos')
    // The place takes the position of the old one, or goes in before the replies or the text,
    // whichever is first. With the children `pc:sldMkLst` and `p188:txBody` that is index 1,
    // between the two.
    const at = node.children.findIndex((one) => one === known || /^p188:(?:replyLst|txBody)$/.test(one.name))
    node.setChildren(node.children.toSpliced(Math.max(0, at), known ? 1 : 0, place))
  }
  // `bodyXml` writes plain runs, so an unchanged text is left alone to keep its formatting.
  if (before && before.text !== text) node.put(fragment(bodyXml(text)))
  if (!before || before.done !== done) node.set('status', done ? 'resolved' : undefined)
  if (parentId === undefined) {
    const list = node.child('p188:replyLst')
    if (replies.length > 0) {
      const next = list ?? newElement('p188:replyLst')
      next.setChildren(replies)
      if (!list) {
        // A new list of replies goes before the text body, as the order of the children matters in
        // this format.
        const at = node.children.findIndex(({ name }) => name === 'p188:txBody')
        node.setChildren(node.children.toSpliced(Math.max(0, at), 0, next))
      }
    } else if (list) node.drop(list)
  }
  return node
}

function writeThreaded(
  part: EditablePart,
  comments: readonly PptxComment[],
  old: readonly PptxComment[],
  anchor: () => string,
): void {
  // Comments and replies share one map, so `make` finds the old node of either by its id.
  const nodes = new Map<string, EditableElement>()
  for (const node of part.root.children) {
    nodes.set(node.attributes.id ?? '', node)
    for (const reply of node.child('p188:replyLst')?.children ?? []) nodes.set(reply.attributes.id ?? '', reply)
  }
  // Comments without an `extensionId` never match, even if an old one lacks it as well.
  const before = (one: PptxComment) =>
    old.find(({ extensionId }) => extensionId !== undefined && extensionId === one.extensionId)
  const make = (one: PptxComment): EditableElement => {
    const replies = comments.filter(({ parentId }) => parentId === one.id).map(make)
    return threaded(one, nodes.get(one.extensionId ?? ''), before(one), replies, anchor)
  }
  // Other children of the root are kept, but stand after the comments.
  const others = part.root.children.filter(({ name }) => name !== 'p188:cm')
  part.root.setChildren([...comments.filter(({ parentId }) => parentId === undefined).map(make), ...others])
}

/** Writes the comments of a slide in the form that its deck has. */
export function writeComments(
  { editor }: SaveContext,
  slide: PptxSlide,
  slidePath: string,
  deck: PptxDocument,
  presentation: string,
): void {
  const comments = slide.comments ?? []
  const known = editor
    .relationships(slidePath)
    .find(({ kind, partPath }) => kind === 'comments' && partPath !== undefined)
  const text = known && editor.text(known.partPath!)
  const old = text ? readComments(text, deck.commentAuthors) : []
  // Nothing has changed, so the part isn't written again.
  if (isEqual(old, comments)) return
  if (known && comments.length === 0) {
    editor.unrelate(slidePath, known.id)
    return
  }
  // A function, because the slide is searched just when a new comment that isn't a reply needs its
  // anchor.
  const anchor = () => anchorXml(editor.text(slidePath) ?? '', slideNumbers(deck).get(slide.id)!)
  const part = text ? new EditablePart(text) : undefined
  if (part && part.root.name !== 'p:cmLst') {
    writeThreaded(part, comments, old, anchor)
    editor.write(known!.partPath!, part.write())
    return
  }
  if (part) {
    const nodes = part.root.children.filter(({ name }) => name === 'p:cm')
    // Relies on `old` having one entry for each `p:cm`, in the same order. A comment equal to an
    // old one keeps its node; for a changed or new one `findIndex` gives -1, so there is no node
    // and it is written afresh.
    const kept = comments.map((one) => nodes[old.findIndex((before) => isEqual(before, one))])
    part.root.setChildren(comments.map((one, index) => kept[index] ?? fragment(classicXml(one))))
    editor.write(known!.partPath!, part.write())
    return
  }
  // Comments must be of the same form as the authors they refer to.
  if (editor.relationships(presentation).some(({ kind }) => kind === 'authors')) {
    const made = new EditablePart(`${HEAD}<p188:cmLst${declaredPrefixes('a r p188')}></p188:cmLst>`)
    writeThreaded(made, comments, [], anchor)
    const path = nextPath(editor, 'ppt/comments/modernComment', 'xml')
    editor.add({ path, contentType: 'application/vnd.ms-powerpoint.comments+xml', content: made.write() })
    editor.relate(slidePath, 'http://schemas.microsoft.com/office/2018/10/relationships/comments', path)
    return
  }
  const content = `${HEAD}<p:cmLst${declaredPrefixes('p p15')}>` + `${comments.map(classicXml).join('')}</p:cmLst>`
  const path = nextPath(editor, 'ppt/comments/comment', 'xml')
  editor.add({ path, contentType: `${TYPES}.comments+xml`, content })
  editor.relate(slidePath, 'comments', path)
}

/** The extension in which a slide names its list of comments of the newer form. */
const COMMENTS_EXTENSION = '{6950BFC3-D8DA-4A85-94F7-54DA5524770B}'

/** Makes a slide name the list that it has now, or none. Other programs don't open a file where that leads nowhere. */
export function nameComments({ editor }: SaveContext, slidePath: string): void {
  const text = editor.text(slidePath)
  // Both forms have the kind "comments"; the year in the type tells the newer one, which is the
  // one a slide names.
  const list = editor.relationships(slidePath).find(({ kind, type }) => kind === 'comments' && type.includes('/2018/'))
  // Spares parsing the slide where there is neither a list to name nor an old name to remove.
  if (text === undefined || (!list && !text.includes(COMMENTS_EXTENSION))) return
  const part = new EditablePart(text)
  const { root } = part
  const extensions = root.child('p:extLst')?.children ?? []
  const known = extensions.find(({ attributes }) => attributes.uri === COMMENTS_EXTENSION)
  if (known?.child('p188:commentRel')?.attributes['r:id'] === list?.id) return
  if (list) extensionFor(root, COMMENTS_EXTENSION).setChildren([newElement('p188:commentRel', { 'r:id': list.id })])
  else removeExtension(root, COMMENTS_EXTENSION)
  editor.write(slidePath, part.write())
}

/** Adds the authors that the package doesn't know yet. */
export function writeAuthors(
  { editor }: SaveContext,
  presentation: string,
  { commentAuthors = {}, slides }: PptxDocument,
): void {
  const known = editor.relationships(presentation).find(({ kind }) => kind === 'commentAuthors' || kind === 'authors')
  const part = new EditablePart(
    (known?.partPath && editor.text(known.partPath)) ||
      `${HEAD}<p:cmAuthorLst${declaredPrefixes('p')}></p:cmAuthorLst>`,
  )
  const isNewer = known?.kind === 'authors'
  // The highest index that an author has on any slide of the deck, or 0 without comments.
  const highestOf = (authorId: string | undefined) => {
    const own = slides.flatMap(({ comments = [] }) => comments.filter((one) => one.authorId === authorId))
    return Math.max(0, ...own.map(({ index = 0 }) => index))
  }
  // Other programs go on counting from here: with a number that is taken, answers would belong to another comment.
  const behind = isNewer
    ? []
    : part.root.children.filter(({ attributes }) => highestOf(attributes.id) > Number(attributes.lastIdx ?? 0))
  for (const author of behind) author.set('lastIdx', highestOf(author.attributes.id))
  const present = new Set(part.root.children.map(({ attributes }) => attributes.id))
  // Authors of the newer form are stored under the converted id, so the comparison has to convert
  // too, or they would be added again on each save.
  const added = Object.values(commentAuthors).filter(({ id }) => !present.has(isNewer ? newerAuthorId(id) : id))
  if (added.length === 0 && behind.length === 0) return
  const nodes = added.map(({ id, name = 'Author', initials = '' }, index) => {
    if (isNewer) {
      return newElement('p188:author', { id: newerAuthorId(id), name, initials, userId: name, providerId: 'None' })
    }
    const lastIdx = String(highestOf(id))
    // Colours go on from the authors present: with two of them, the first added gets 2 and the
    // next 3.
    return newElement('p:cmAuthor', { id, name, initials, lastIdx, clrIdx: String(present.size + index) })
  })
  part.root.setChildren([...part.root.children, ...nodes])
  const content = part.write()
  if (known?.partPath) {
    editor.write(known.partPath, content)
    return
  }
  const path = 'ppt/commentAuthors.xml'
  editor.add({ path, contentType: `${TYPES}.commentAuthors+xml`, content })
  editor.relate(presentation, 'commentAuthors', path)
}
