import {
  pageFieldsOf,
  type ShapeDataValue,
  type VsdxElement,
  type VsdxJoinedPart,
  type VsdxPage,
  type VsdxShape,
  withPageFields,
  withRunTexts,
} from '@/diagram/model'
import { fieldText } from '../read/field-text'
import type { DrawingDraft } from './draft'

/** Fields of texts say what is so now, wherever it changed: the number and name of the page, and the shape's data. */

type FollowText = (pageId: number, before: VsdxElement, after: VsdxElement) => VsdxElement

/** Texts that name their page, after pages came, went, moved or were renamed, and where elements are new. */
export function followPages(draft: DrawingDraft, before: readonly VsdxPage[], follow: FollowText): void {
  const known = pageFieldsOf(before)
  const touched = new Set(Array.from(draft.touched, ({ fields }) => fields.id))
  for (const [pageId, fields] of pageFieldsOf([...draft.current()])) {
    const old = known.get(pageId)
    const isSame = old?.number === fields.number && old.name === fields.name && old.count === fields.count
    if (isSame && !touched.has(pageId)) continue
    for (const element of draft.elementsOf(pageId)) {
      const next = withPageFields(element, fields)
      if (next !== element) draft.page(pageId).set(follow(pageId, element, next))
    }
  }
}

/** The pages as they are opened, whatever programs that don't follow their order left in their texts. */
export function withPagesNamed(pages: readonly VsdxPage[]): readonly VsdxPage[] {
  const fields = pageFieldsOf(pages)
  return pages.map((page) => {
    const own = fields.get(page.id)
    const elements = own ? page.elements.map((element) => withPageFields(element, own)) : page.elements
    return elements.some((element, i) => element !== page.elements[i]) ? { ...page, elements } : page
  })
}

const shownValue = (value: ShapeDataValue) => (typeof value === 'boolean' ? String(value).toUpperCase() : String(value))

/** The shape with its new data in the texts that show it, those of its members too. */
export function followData(before: VsdxShape, after: VsdxShape): VsdxShape {
  const values = new Map(
    Object.entries(after.shapeData ?? {}).flatMap(([name, { value }]) =>
      before.shapeData?.[name]?.value === value ? [] : [[name, value] as const],
    ),
  )
  if (!values.size) return after
  return withRunTexts(after, ({ text, dataField }, isMember) => {
    if (!dataField || isMember !== (dataField.ofGroup ?? false)) return text
    const { name, format, unit, joined } = dataField
    if (joined) {
      const isChanged = joined.some((part) => part.name !== undefined && values.has(part.name))
      const partText = (part: VsdxJoinedPart) =>
        part.name === undefined ? (part.text ?? '') : shownValue(after.shapeData?.[part.name]?.value ?? '')
      return isChanged ? joined.map(partText).join('') : text
    }
    const value = values.get(name)
    return value === undefined ? text : fieldText(shownValue(value), format, unit)
  })
}
