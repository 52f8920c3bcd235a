/** A heading of a document, in document order. */
export interface OutlineItem {
  readonly id: string
  /** A larger number is a deeper heading; levels may leave numbers out. */
  readonly level: number
  readonly text: string
  /** A numbering before the text. */
  readonly marker?: string
}

export interface OutlineRow<Item extends OutlineItem = OutlineItem> {
  readonly item: Item
  /** How many headings stand above it. */
  readonly visualDepth: number
  readonly hasChildren: boolean
}

export const outlineLabel = ({ marker, text }: OutlineItem): string =>
  [marker, text]
    .map((part) => part?.trim())
    .filter(Boolean)
    .join(' ')

/** The rows that no collapsed heading hides. */
export function visibleOutlineRows<Item extends OutlineItem>(
  items: readonly Item[],
  collapsed: ReadonlySet<string>,
): OutlineRow<Item>[] {
  const rows: OutlineRow<Item>[] = []
  const ancestors: number[] = []
  const hiding: number[] = []
  items.forEach((item, index) => {
    leaveLevels(ancestors, item.level)
    leaveLevels(hiding, item.level)
    if (hiding.length === 0) {
      const hasChildren = (items[index + 1]?.level ?? -Infinity) > item.level
      rows.push({ item, visualDepth: ancestors.length, hasChildren })
    }
    ancestors.push(item.level)
    if (collapsed.has(item.id)) hiding.push(item.level)
  })
  return rows
}

function leaveLevels(levels: number[], level: number) {
  while (levels.length && levels.at(-1)! >= level) levels.pop()
}
