/*
 * Gathers into one plain object what a document says beside its pages, from permissions to
 * bookmarks. documentProperties picks the child elements and gives them to small readers, which
 * share no state and put defaults where an element or attribute is missing. Only bookmarks and
 * attachments also get the package and the document's path.
 */
import { actionsOf, type OfdAction } from './actions'
import { attribute, booleanOf, child, children, childText, elementRecord, numberOf, type OfdElement } from './markup'
import type { OfdPackage } from './package'
import { resolvePath } from './package'
import { attachmentsOf } from './structure'

export interface OutlineItem {
  readonly title: string
  readonly actions: readonly OfdAction[]
  /**
   * True unless the item says otherwise.
   */
  readonly expanded: boolean
  readonly children: readonly OutlineItem[]
}

/** What a document says of itself beside its pages. */
export function documentProperties(files: OfdPackage, body: OfdElement, path: string, root: OfdElement) {
  const attachments = attachmentsOf(files, path, root)
  return {
    policy: policyOf(child(root, 'Permissions')),
    view: viewOf(child(root, 'VPreferences')),
    actions: actionsOf(root),
    outlineItems: outlineOf(child(root, 'Outlines')),
    bookmarks: bookmarksOf(files, path, root),
    attachments,
    info: infoOf(child(body, 'DocInfo')),
  }
}

/** What isn't forbidden is allowed. */
function policyOf(permissions: OfdElement | undefined) {
  const allows = (name: string) => booleanOf(childText(permissions, name), true)
  const print = child(permissions, 'Print')
  const period = child(permissions, 'ValidPeriod')
  // A missing date or number of copies leaves its key out of the result, instead of setting it to
  // undefined.
  const [start, end] = [attribute(period, 'StartDate'), attribute(period, 'EndDate')]
  const copies = numberOf(attribute(print, 'Copies'))
  return {
    validPeriod: { ...(start && { start }), ...(end && { end }) },
    print: { allowed: booleanOf(attribute(print, 'Printable'), true), ...(copies !== undefined && { copies }) },
    edit: allows('Edit'),
    annot: allows('Annot'),
    export: allows('Export'),
    signature: allows('Signature'),
    watermark: allows('Watermark'),
    printScreen: allows('PrintScreen'),
  }
}

function viewOf(preferences: OfdElement | undefined) {
  // Empty text counts as not given.
  const text = (name: string) => childText(preferences, name) || undefined
  const isHidden = (name: string) => booleanOf(childText(preferences, name), false)
  // Values above 10 are taken as percent, so 150 becomes 1.5 while 8 stays 8. The result is held
  // between 0.1 and 64; zero or nothing gives undefined.
  const zoom = numberOf(childText(preferences, 'Zoom'))
  return {
    pageMode: text('PageMode'),
    pageLayout: text('PageLayout'),
    tabDisplay: text('TabDisplay'),
    hideToolbar: isHidden('HideToolbar'),
    hideMenubar: isHidden('HideMenubar'),
    hideWindowUI: isHidden('HideWindowUI'),
    zoomMode: text('ZoomMode'),
    // Some producers write percent.
    zoom: zoom ? Math.min(64, Math.max(0.1, zoom > 10 ? zoom / 100 : zoom)) : undefined,
  }
}

/**
 * Calls itself for nested items, and an owner without any gives an empty list.
 */
const outlineOf = (owner: OfdElement | undefined): OutlineItem[] =>
  children(owner, 'OutlineElem').map((item) => ({
    title: attribute(item, 'Title') ?? '',
    actions: actionsOf(item),
    expanded: booleanOf(attribute(item, 'Expanded'), true),
    children: outlineOf(item),
  }))

/** They stand in the document itself, or in a part of their own. */
function bookmarksOf(files: OfdPackage, path: string, root: OfdElement) {
  const own = child(root, 'Bookmarks')
  // Text inside the element is taken as the location of another part, resolved against the
  // document's path. Without text, the element's own children are the list.
  const location = childText(root, 'Bookmarks')
  const list = location ? files.findElement(resolvePath(path, location)) : own
  return children(list, 'Bookmark').map(elementRecord)
}

function infoOf(info: OfdElement | undefined) {
  const names = {
    title: 'Title',
    author: 'Author',
    subject: 'Subject',
    creator: 'Creator',
    created: 'CreationDate',
    modified: 'ModDate',
  }
  const entries = Object.entries(names).map(([key, name]) => [key, childText(info, name)] as const)
  const keywords = children(child(info, 'Keywords'), 'Keyword').map((keyword) => keyword.nodes.join('').trim())
  // Entries with empty values are dropped, so a document without keywords has no such key. Several
  // keywords become one text, separated by commas.
  return Object.fromEntries([...entries, ['keywords', keywords.join(', ')] as const].filter(([, value]) => value))
}
