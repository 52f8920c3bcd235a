/*
 * Boils a document down to a short string, so that two states of it can be compared without
 * keeping either. Styles, sections and properties are first cut to what matters, then `normal`
 * walks the whole tree, drops or evens out what may differ without meaning, and the JSON of the
 * result is hashed. Any change to these steps gives unchanged documents another fingerprint, so
 * older ones no longer match.
 */
import { paragraphStyleId, paragraphsOf, type WordDocument, type WordSection } from '@/word/model'

/** The property of the document that holds its review rounds. */
export const WORKFLOW_PROPERTY = 'quarnel.reviewWorkflow'

/** What changes without anybody changing the document. */
const SKIPPED: ReadonlySet<string> = new Set([
  'id',
  'sourceId',
  'builtIn',
  'quickStyle',
  'modified',
  'createdAt',
  'updatedAt',
  'decidedAt',
  'appliedAt',
  'undated',
  'revision',
  'blockId',
  'blockIds',
  'paragraphId',
  'paraId',
  'durableId',
  'externalId',
])
/** Properties that programs write on saving, or count. */
const COUNTED: ReadonlySet<string> = new Set([
  'LastSavedBy',
  'LastSavedTime',
  'LastPrinted',
  'RevisionNumber',
  'TotalEditingTime',
  'NameofApplication',
  'Pages',
  'Words',
  'Characters',
  'CharactersWithSpaces',
  'Lines',
  'Paragraphs',
])
/**
 * Lengths are compared in points with two decimals: 2.54cm, 1in and 72pt all become 72.
 */
const POINTS = { pt: 1, in: 72, cm: 28.346456692913385, mm: 2.834645669291339 } as const
const rounded = (value: number) => Math.round(value * 100) / 100

function usedStyles({ blocks, styles }: WordDocument) {
  const used = new Set(['Normal'])
  for (const paragraph of paragraphsOf({ blocks })) used.add(paragraphStyleId(paragraph))
  for (const id of used) {
    let style = styles.find((one) => one.id === id)
    // Climbs to the styles that this one is based on. Stopping at a style already in the set also
    // ends a circle of styles; its own parents aren't lost, because the loop over the set reaches
    // entries added on the way.
    while (style?.basedOn && !used.has(style.basedOn)) {
      used.add(style.basedOn)
      const { basedOn } = style
      style = styles.find((one) => one.id === basedOn)
    }
  }
  return styles.filter(({ id }) => used.has(id)).sort((a, b) => a.name.localeCompare(b.name, 'en'))
}

/**
 * The section's own values are spread last and win. A section that leaves its top margin out thus
 * equals one that says 72pt.
 */
const withUsual = (section: WordSection) => ({
  ...section,
  pageSize: { width: '595.30pt', height: '841.90pt', ...section.pageSize },
  pageMargins: {
    left: '90pt',
    right: '90pt',
    top: '72pt',
    bottom: '72pt',
    header: '42.55pt',
    footer: '49.60pt',
    gutter: '0pt',
    ...section.pageMargins,
  },
})

/**
 * Equal for documents that say and look the same, whatever names their parts have. Changes of text, formats, comments,
 * notes, pages and properties change it.
 */
export function reviewFingerprint(document: WordDocument): string {
  // Ids of comments may differ between copies, so anchors in the text are compared by the durable
  // id or, without one, by author, time and text.
  const keys = new Map(
    document.comments.map(({ id, durableId, author, createdAt, text }) => [
      id,
      durableId ?? `${author}:${createdAt}:${text}`,
    ]),
  )
  const { documentProperties: properties = {}, documentPropertyMetadata: known = {} } = document
  // The review rounds are left out, or else recording a decision would itself change the
  // fingerprint. A custom property counts even if it has a name from `COUNTED`, such as Pages.
  const isSaid = (name: string) =>
    name !== WORKFLOW_PROPERTY && (known[name]?.category === 'custom' || !COUNTED.has(name))
  const documentProperties = Object.fromEntries(Object.entries(properties).filter(([name]) => isSaid(name)))

  function normal(value: unknown, name: string): unknown {
    if (value === undefined || value === null) return undefined
    if (typeof value === 'number') return rounded(value)
    if (typeof value === 'string') {
      if (name === 'commentId') return keys.get(value) ?? value
      const length = /^(-?[\d.]+)(pt|in|cm|mm)$/.exec(value)
      return length ? rounded(Number(length[1]) * POINTS[length[2] as keyof typeof POINTS]) : value
    }
    if (Array.isArray(value)) return value.map((one) => normal(one, '')).filter((one) => one !== undefined)
    if (typeof value !== 'object') return value
    const record = value as Readonly<Record<string, unknown>>
    const slots = record.fontSlots
    // Slots that all repeat `fontFamily` add nothing, so they are dropped and the text equals one
    // that names its font once.
    const hasOneFont =
      typeof slots === 'object' && slots !== null && Object.values(slots).every((font) => font === record.fontFamily)
    const given = record.type === 'paragraph' && !record.styleId ? { ...record, styleId: 'Normal' } : record
    const members = Object.entries(given).flatMap(([key, inner]): [string, unknown][] => {
      if (SKIPPED.has(key) || /^(?:source|__docxSource)/.test(key) || (key === 'fontSlots' && hasOneFont)) return []
      const made = normal(inner, key)
      // An empty object equals a missing one, so `format: {}` makes no difference. Empty lists do
      // stay.
      const isEmpty =
        made === undefined ||
        (typeof made === 'object' && !Array.isArray(made) && Object.keys(made as object).length === 0)
      return isEmpty ? [] : [[key, made]]
    })
    // Sorted keys make the JSON independent of the order in which members were set. Lists keep
    // their order, which has meaning.
    return Object.fromEntries(members.sort(([a], [b]) => (a < b ? -1 : 1)))
  }

  const text = JSON.stringify(
    normal(
      {
        blocks: document.blocks,
        sections: document.sections.map(withUsual),
        comments: document.comments,
        footnotes: document.footnotes,
        endnotes: document.endnotes,
        styles: usedStyles(document),
        documentProperties,
        citationLibrary: document.citationLibrary,
      },
      '',
    ),
  )
  let hash = 2166136261
  // `Math.imul` keeps the product within 32 bits, where a plain multiplication would lose low
  // digits. The length in front means that only texts of equal length can collide.
  for (let index = 0; index < text.length; index++) hash = Math.imul(hash ^ text.charCodeAt(index), 16777619)
  return `${text.length}:${hash >>> 0}`
}
