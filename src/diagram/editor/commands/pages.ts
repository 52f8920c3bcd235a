import { selectionBounds } from '@/graphics/shapes'
import { boxOf, type VsdxAction, type VsdxPage } from '../../model'
import type { DiagramEditor, PresencePeer } from '../editor-context'
import { drawingCommands, isWritable } from './conditions'

export const PIXELS_PER_INCH = 96

export const nextPageId = ({ session }: DiagramEditor): number => session.value!.nextPageId()

export const foregroundPages = ({ pages }: DiagramEditor): readonly VsdxPage[] =>
  pages.value.filter(({ isBackground }) => !isBackground)
export const backgroundPages = ({ pages }: DiagramEditor): readonly VsdxPage[] =>
  pages.value.filter(({ isBackground }) => isBackground)

export const pageName = ({ i18n }: DiagramEditor, { id, name }: VsdxPage): string =>
  name || i18n.value.t('drawing.page.name', { number: id })

/** Links to pages are stored by name, so no two may be called the same. `nameOf` makes a name of a number. */
export function freeName({ pages }: DiagramEditor, first: number, nameOf: (number: number) => string): string {
  const taken = new Set(pages.value.map(({ name }) => name))
  let number = first
  while (taken.has(nameOf(number))) number++
  return nameOf(number)
}

/** Who else is at work on the page. */
export const presenceOnPage = ({ presence }: DiagramEditor, { id }: VsdxPage): readonly PresencePeer[] =>
  presence.peers.value.filter(({ pageId }) => pageId === id)

/** What a new page takes over from the one that it is made from: its size and the theme that it wears. */
export const paperLike = ({ width, height, theme }: VsdxPage): Pick<VsdxPage, 'width' | 'height' | 'theme'> => ({
  width,
  height,
  ...(theme && { theme }),
})

const succeeded = (result: ReturnType<DiagramEditor['run']>) => result !== undefined && !result.noop

/** Adds an empty page behind the given one, or at the end, and opens it. */
export function addPage(editor: DiagramEditor, after?: number): void {
  if (editor.isReadOnly.value) return
  const pages = editor.pages.value
  const template = pages.find(({ id }) => id === after) ?? editor.page.value
  const page: VsdxPage = {
    id: nextPageId(editor),
    name: freeName(editor, foregroundPages(editor).length + 1, (number) =>
      editor.i18n.value.t('drawing.page.name', { number }),
    ),
    ...(template ? paperLike(template) : { width: 816, height: 1056 }),
    elements: [],
  }
  const place = pages.findIndex(({ id }) => id === after)
  if (succeeded(editor.run([{ type: 'page.add', page, ...(place >= 0 && { index: place + 1 }) }]))) {
    editor.openPage(page.id)
  }
}

/** Makes a background for the current page, and opens it. */
export function createBackgroundPage(editor: DiagramEditor): void {
  const { value: current } = editor.page
  if (!current || editor.isReadOnly.value) return
  const user = current.isBackground ? pageOnBackground(editor, current) : current
  if (!user) return
  const page: VsdxPage = {
    id: nextPageId(editor),
    name: freeName(editor, backgroundPages(editor).length + 1, (number) =>
      editor.i18n.value.t('drawing.page.backgroundName', { number }),
    ),
    ...paperLike(current),
    isBackground: true,
    elements: [],
  }
  const actions: readonly VsdxAction[] = [
    { type: 'page.add', page },
    { type: 'page.update', pageId: user.id, changes: { backgroundPageId: page.id } },
  ]
  if (succeeded(editor.run(actions))) editor.openPage(page.id)
}

/** The first page that lies on the background. */
export const pageOnBackground = (editor: DiagramEditor, { id }: VsdxPage): VsdxPage | undefined =>
  foregroundPages(editor).find(({ backgroundPageId }) => backgroundPageId === id)

/** The page lies on that background from now on, or on none. */
export function setBackgroundPage(editor: DiagramEditor, backgroundPageId: number | undefined): void {
  const { value: page } = editor.page
  if (!page || page.isBackground || editor.isReadOnly.value) return
  if (backgroundPageId !== undefined && !backgroundPages(editor).some(({ id }) => id === backgroundPageId)) return
  editor.run([{ type: 'page.update', pageId: page.id, changes: { backgroundPageId } }])
}

/**
 * How far what reaches from `start` to `end` moves along a side that changes: by `way`, unless that takes it off the paper.
 * What hung over the edge, and has room now, stays.
 */
export function moveAlongSide(start: number, end: number, before: number, after: number, way: number): number {
  const wasOnPage = start >= 0 && end <= before
  const isOnPage = (by: number) => start + by >= 0 && end + by <= after
  if (isOnPage(way)) return way
  if (!wasOnPage) return isOnPage(0) ? 0 : way
  const room = after - (end - start)
  return room < 0 ? 0 : (start * room) / (before - (end - start)) - start
}

/**
 * Inches. Everything on the page keeps its distance from the lower edge, from which files count, as long as it stays on
 * the paper.
 */
export function setPageSize(editor: DiagramEditor, widthInches: number, heightInches: number): void {
  const { value: page } = editor.page
  const isSize = (length: number) => Number.isFinite(length) && length > 0
  if (!page || editor.isReadOnly.value || !isSize(widthInches) || !isSize(heightInches)) return
  const [width, height] = [widthInches * PIXELS_PER_INCH, heightInches * PIXELS_PER_INCH]
  const { id: pageId, elements } = page
  const box = selectionBounds(elements.map(boxOf))
  const dx = box ? moveAlongSide(box.x, box.x + box.width, page.width, width, 0) : 0
  const dy = box ? moveAlongSide(box.y, box.y + box.height, page.height, height, height - page.height) : 0
  const moves: readonly VsdxAction[] =
    dx || dy ? [{ type: 'elements.move', pageId, elementIds: elements.map(({ id }) => id), dx, dy }] : []
  editor.run([...moves, { type: 'page.update', pageId, changes: { width, height } }])
}

export function setPageDimension(editor: DiagramEditor, side: 'width' | 'height', inches: number): void {
  const { value: page } = editor.page
  if (!page) return
  const size = { width: page.width / PIXELS_PER_INCH, height: page.height / PIXELS_PER_INCH, [side]: inches }
  setPageSize(editor, size.width, size.height)
}

export type Orientation = 'portrait' | 'landscape'
export const orientationOf = ({ width, height }: Pick<VsdxPage, 'width' | 'height'>): Orientation =>
  height >= width ? 'portrait' : 'landscape'

export function setOrientation(editor: DiagramEditor, orientation: Orientation): void {
  const { value: page } = editor.page
  if (!page || orientationOf(page) === orientation || page.width === page.height) return
  setPageSize(editor, page.height / PIXELS_PER_INCH, page.width / PIXELS_PER_INCH)
}

/** Never the last page. */
export function deletePage(editor: DiagramEditor, pageId = editor.page.value?.id): void {
  const foreground = foregroundPages(editor)
  const place = foreground.findIndex(({ id }) => id === pageId)
  if (pageId === undefined || editor.isReadOnly.value || place < 0 || foreground.length < 2) return
  const isOpen = editor.page.value?.id === pageId
  const next = foreground[place + 1] ?? foreground[place - 1]!
  if (succeeded(editor.run([{ type: 'page.delete', pageId }])) && isOpen) editor.openPage(next.id)
}

/** A background that no page needs any more; pages that lie on it lose it. */
export function deleteBackgroundPage(editor: DiagramEditor, pageId: number): void {
  const page = backgroundPages(editor).find(({ id }) => id === pageId)
  if (!page || editor.isReadOnly.value) return
  const next =
    editor.page.value?.id === pageId ? (pageOnBackground(editor, page) ?? foregroundPages(editor)[0]) : undefined
  if (succeeded(editor.run([{ type: 'page.delete', pageId }])) && next) editor.openPage(next.id)
}

export function duplicatePage(editor: DiagramEditor, pageId = editor.page.value?.id): void {
  const pages = editor.pages.value
  const place = pages.findIndex(({ id }) => id === pageId)
  const source = pages[place]
  if (!source || source.isBackground || editor.isReadOnly.value) return
  const copyName = editor.i18n.value.t('drawing.page.copyName', { name: pageName(editor, source) })
  const name = freeName(editor, 1, (number) => (number === 1 ? copyName : `${copyName} ${number}`))
  const page: VsdxPage = { ...structuredClone(source), id: nextPageId(editor), name }
  if (succeeded(editor.run([{ type: 'page.add', page, index: place + 1 }]))) editor.openPage(page.id)
}

export function renamePage(editor: DiagramEditor, pageId: number, typed: string): void {
  const name = typed.trim()
  const page = editor.pages.value.find(({ id }) => id === pageId)
  if (!page || !name || name === page.name || editor.isReadOnly.value) return
  const free = freeName(editor, 1, (number) => (number === 1 ? name : `${name} ${number}`))
  editor.run([{ type: 'page.update', pageId, changes: { name: free } }])
}

/** The foreground pages in that order; backgrounds stay behind them. */
export function reorderPages(editor: DiagramEditor, pageIds: readonly number[]): void {
  if (editor.isReadOnly.value) return
  editor.run(pageIds.map((pageId, index) => ({ type: 'page.move', pageId, index })))
}

/** What screen readers say of the page. */
export function describePage(editor: DiagramEditor, pageId: number, title: string, description: string): void {
  if (editor.isReadOnly.value) return
  const changes = {
    ...(title.trim() && { name: title.trim() }),
    description: description.trim() || undefined,
  }
  editor.run([{ type: 'page.update', pageId, changes }])
}

export const pageCommands = drawingCommands(
  {
    'insert.page': {
      text: 'drawing.page.insert',
      icon: 'new-slide',
      run: (editor) => addPage(editor, editor.page.value?.id),
    },
    'insert.background': {
      text: 'drawing.page.newBackground',
      icon: 'background-add',
      isUnlisted: true,
      run: createBackgroundPage,
    },
  },
  { can: [isWritable] },
)
