import {
  beginsWithinPage,
  type CommandControls,
  type CommandLists,
  type ContentControl,
  type DocxCommand,
  type HeaderFooterMarkup,
  type NumberingDefinition,
  resolveHeaderFooterVariant,
  stableStringify,
  type WordSection,
} from '@/word/model'
import { runningContent } from '@/word/layout'
import { linesOfBoth } from '@/word/session'

export type Kind = 'header' | 'footer'
export type Variant = 'default' | 'first' | 'even'

/** Which header or footer is meant. */
export interface RegionKey {
  readonly sectionId: string
  readonly kind: Kind
  readonly variant: Variant
}

export interface PageOptions {
  readonly differentFirstPage: boolean
  /** One for the whole document. */
  readonly differentOddEven: boolean
  /** Pixels from the edge of the page. */
  readonly headerDistance: number
  readonly footerDistance: number
  readonly pageNumberStart?: number
  readonly pageNumberFormat: string
}

/** What a person has changed and not applied. Never changed in place. */
export interface HeaderFooterDraft {
  readonly contents: Readonly<Record<string, readonly HeaderFooterMarkup[]>>
  /** What the document had there when the person began to write. */
  readonly begun: Readonly<Record<string, readonly HeaderFooterMarkup[]>>
  /** Whether a region shows that of the section before. */
  readonly links: Readonly<Record<string, boolean>>
  /** Commands for the check boxes that were ticked, by region. */
  readonly ticked: Readonly<Record<string, readonly DocxCommand[]>>
  /** New content controls and lists, by region. */
  readonly made: Readonly<Record<string, CommandControls & CommandLists>>
  /** By section. */
  readonly options: Readonly<Record<string, Partial<PageOptions>>>
}

export const emptyDraft: HeaderFooterDraft = { contents: {}, begun: {}, links: {}, ticked: {}, made: {}, options: {} }

const VARIANTS: readonly Variant[] = ['default', 'first', 'even']
const keyOf = ({ sectionId, kind, variant }: RegionKey) => `${sectionId}\n${kind}\n${variant}`
const indexOf = (sections: readonly WordSection[], id: string) => sections.findIndex((section) => section.id === id)

export function pageOptions(
  sections: readonly WordSection[],
  draft: HeaderFooterDraft,
  sectionId: string,
): PageOptions {
  const section = sections[indexOf(sections, sectionId)]
  const { header = {}, footer = {}, pageMargins } = section ?? {}
  const either = <Key extends 'differentFirstPage' | 'differentOddEven'>(key: Key) =>
    (footer[key] ?? header[key]) === true
  const pageNumberStart = footer.pageNumberStart ?? header.pageNumberStart
  return {
    differentFirstPage: either('differentFirstPage'),
    differentOddEven: either('differentOddEven'),
    headerDistance: pageMargins?.header ?? 48,
    footerDistance: pageMargins?.footer ?? 48,
    pageNumberFormat: footer.pageNumberFormat ?? header.pageNumberFormat ?? 'decimal',
    ...(pageNumberStart !== undefined && { pageNumberStart }),
    ...draft.options[sectionId],
  }
}

/** The first section has none before it. */
export function isLinked(sections: readonly WordSection[], draft: HeaderFooterDraft, key: RegionKey): boolean {
  const index = indexOf(sections, key.sectionId)
  const chosen = draft.links[keyOf(key)]
  if (index <= 0) return false
  return chosen ?? resolveHeaderFooterVariant(sections, index, key.kind, key.variant).linkedToPrevious
}

/**
 * The section in which a region is written. Columns that begin within a page share what the page before them shows, unless
 * they were given their own.
 */
export function writtenIn(sections: readonly WordSection[], key: RegionKey): string {
  const index = indexOf(sections, key.sectionId)
  const before = sections[index - 1]
  if (!before || !beginsWithinPage(sections[index]!, before) || !isLinked(sections, emptyDraft, key)) {
    return key.sectionId
  }
  return writtenIn(sections, { ...key, sectionId: before.id })
}

/** Whose content a region shows: its own, or that of the nearest section before which it is linked to. */
export function shownRegion(sections: readonly WordSection[], draft: HeaderFooterDraft, key: RegionKey): RegionKey {
  if (!isLinked(sections, draft, key)) return key
  const before = sections[indexOf(sections, key.sectionId) - 1]!
  return shownRegion(sections, draft, { ...key, sectionId: before.id })
}

/** What a region shows. */
export function regionContentOf(
  sections: readonly WordSection[],
  draft: HeaderFooterDraft,
  region: RegionKey,
): readonly HeaderFooterMarkup[] {
  const key = shownRegion(sections, draft, region)
  const changed = draft.contents[keyOf(key)]
  if (changed) return changed
  const section = sections[indexOf(sections, key.sectionId)]
  const own = section && runningContent([section], section, key.kind, key.variant)
  const base = own?.format
  const markups = own?.markups ?? [{ runs: [] }]
  if (!base) return markups
  return markups.map((markup) => ({
    ...markup,
    runs: markup.runs.map((run) => (run.type === 'object' ? run : { ...run, format: { ...base, ...run.format } })),
  }))
}

export const withContent = (
  draft: HeaderFooterDraft,
  key: RegionKey,
  content: readonly HeaderFooterMarkup[],
  ticked: readonly DocxCommand[] = [],
  made: CommandControls & CommandLists = {},
): HeaderFooterDraft => ({
  ...draft,
  made: { ...draft.made, [keyOf(key)]: made },
  contents: { ...draft.contents, [keyOf(key)]: content },
  ticked: { ...draft.ticked, [keyOf(key)]: ticked },
})

/**
 * The draft with what others have written in the same headers and footers since. `asTyped` gives a content as the person
 * gets it to write in.
 */
export function withOthersWork(
  draft: HeaderFooterDraft,
  sections: readonly WordSection[],
  asTyped: (content: readonly HeaderFooterMarkup[]) => readonly HeaderFooterMarkup[],
): HeaderFooterDraft {
  const regions = sections.flatMap(({ id: sectionId }) =>
    (['header', 'footer'] as const).flatMap((kind) => VARIANTS.map((variant) => ({ sectionId, kind, variant }))),
  )
  return regions.reduce((next, key) => {
    const [begun, content] = [draft.begun[keyOf(key)], draft.contents[keyOf(key)]]
    if (!begun || !content) return next
    const now = asTyped(regionContentOf(sections, emptyDraft, key))
    if (plain(now) === plain(begun)) return next
    return { ...next, contents: { ...next.contents, [keyOf(key)]: linesOfBoth(begun, content, now)! } }
  }, draft)
}

/** Notes what a region says before somebody writes in it. */
export const withBeginning = (
  draft: HeaderFooterDraft,
  key: RegionKey,
  content: () => readonly HeaderFooterMarkup[],
): HeaderFooterDraft =>
  draft.begun[keyOf(key)] ? draft : { ...draft, begun: { ...draft.begun, [keyOf(key)]: content() } }

/** A region that is cut loose keeps what it showed. */
export function withLink(
  sections: readonly WordSection[],
  draft: HeaderFooterDraft,
  key: RegionKey,
  linked: boolean,
): HeaderFooterDraft {
  const links = { ...draft.links, [keyOf(key)]: linked }
  if (linked) return { ...draft, links }
  return withContent({ ...draft, links }, key, regionContentOf(sections, draft, key))
}

/** What holds for the whole document is changed in all sections. */
export function withOptions(
  sections: readonly WordSection[],
  draft: HeaderFooterDraft,
  sectionId: string,
  change: Partial<PageOptions>,
): HeaderFooterDraft {
  const { differentOddEven, ...own } = change
  const options = { ...draft.options, [sectionId]: { ...draft.options[sectionId], ...own } }
  if (differentOddEven !== undefined) {
    for (const { id } of sections) options[id] = { ...options[id], differentOddEven }
  }
  return { ...draft, options }
}

const plain = (content: readonly HeaderFooterMarkup[]) => stableStringify(content)

/** The commands that make a document as the draft has it: only for what differs. */
export function headerFooterCommands(sections: readonly WordSection[], draft: HeaderFooterDraft): DocxCommand[] {
  const commands: DocxCommand[] = []
  let isOddEvenSet = false
  for (const { id: sectionId } of sections) {
    const before = pageOptions(sections, emptyDraft, sectionId)
    const after = pageOptions(sections, draft, sectionId)
    const changed = (key: keyof PageOptions) => before[key] !== after[key]
    if (changed('headerDistance') || changed('footerDistance')) {
      const format = { marginHeader: after.headerDistance, marginFooter: after.footerDistance }
      commands.push({ type: 'section.format', sectionId, format })
    }
    const configured = {
      ...(changed('differentFirstPage') && { differentFirstPage: after.differentFirstPage }),
      ...(changed('differentOddEven') && !isOddEvenSet && { differentOddEven: after.differentOddEven }),
      ...(changed('pageNumberFormat') && { pageNumberFormat: after.pageNumberFormat }),
      ...(changed('pageNumberStart') && { pageNumberStart: after.pageNumberStart ?? null }),
    }
    isOddEvenSet ||= changed('differentOddEven')
    if (Object.keys(configured).length > 0) {
      commands.push({ type: 'headerFooter.configure', sectionId, kind: 'footer', ...configured })
    }
    for (const kind of ['header', 'footer'] as const) {
      for (const variant of VARIANTS) commands.push(...regionCommands(sections, draft, { sectionId, kind, variant }))
    }
  }
  return commands
}

function regionCommands(sections: readonly WordSection[], draft: HeaderFooterDraft, key: RegionKey): DocxCommand[] {
  const wasLinked = isLinked(sections, emptyDraft, key)
  if (isLinked(sections, draft, key)) {
    return wasLinked ? [] : [{ type: 'headerFooter.configure', ...key, linkedToPrevious: true }]
  }
  const content = draft.contents[keyOf(key)]
  if (!content || (!wasLinked && plain(content) === plain(regionContentOf(sections, emptyDraft, key)))) return []
  return [{ type: 'headerFooter.set', ...key, content, ...draft.made[keyOf(key)] }, ...(draft.ticked[keyOf(key)] ?? [])]
}

/** The document's content controls with those that the draft adds, and the boxes ticked as it has them. */
export function draftControls(
  controls: readonly ContentControl[],
  draft: HeaderFooterDraft,
): readonly ContentControl[] {
  const ticked = new Map(
    Object.values(draft.ticked)
      .flat()
      .flatMap((command) =>
        command.type === 'checkBox.update' ? [[command.target.id, command.checked] as const] : [],
      ),
  )
  const made = Object.values(draft.made).flatMap(({ contentControls = [] }) => contentControls)
  if (ticked.size === 0 && made.length === 0) return controls
  return [...controls, ...made].map((control) => {
    const checked = ticked.get(control.id)
    return checked === undefined ? control : { ...control, checkBox: { ...control.checkBox, checked } }
  })
}

/** The document's lists with those that the draft adds. A region made later has those of the others, too. */
export function draftLists(
  lists: readonly NumberingDefinition[],
  { made }: HeaderFooterDraft,
): readonly NumberingDefinition[] {
  const added = new Map(
    Object.values(made).flatMap(({ numberingDefinitions = [] }) => numberingDefinitions.map((list) => [list.id, list])),
  )
  for (const { id } of lists) added.delete(id)
  return added.size > 0 ? [...lists, ...added.values()] : lists
}
