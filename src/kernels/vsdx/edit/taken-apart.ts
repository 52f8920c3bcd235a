import { isBareGroup, middleOf, rotationAbout, type VsdxElement, type VsdxShape } from '@/diagram/model'
import type { PageDraft } from './draft'
import { turnElement } from './element-geometry'

/**
 * Puts the members of a group on the page where people see them, in its place among the others. What the group shows
 * itself stays as a shape beneath them. Lines stay as they are: nothing has moved.
 */
export function takeApart(page: PageDraft, group: VsdxShape): void {
  const { children = [], rotation = 0, comments, hyperlink, hidden, locked, ...rest } = group
  const { x, y } = middleOf(group)
  const matrix = rotationAbout(rotation, x, y)
  const isKept = !isBareGroup(group) || Boolean(group.text)
  const members = children.map((child, index): VsdxElement => {
    const member = rotation ? turnElement(child, rotation, matrix) : child
    const link = member.hyperlink ?? (isKept ? undefined : hyperlink)
    return {
      ...member,
      zIndex: group.zIndex + (index + 1) / (children.length + 1),
      ...(hidden && { hidden }),
      ...(locked && { locked }),
      ...(link && { hyperlink: link }),
      ...(!isKept && index === 0 && comments && { comments: [...comments, ...(member.comments ?? [])] }),
    }
  })
  const own = { comments, hyperlink, hidden, locked }
  const present = Object.fromEntries(Object.entries(own).filter(([, value]) => value !== undefined))
  const left = isKept ? [{ ...rest, ...present } as VsdxShape] : []
  page.reorder(page.elements.flatMap((one) => (one === group ? [...left, ...members] : one)))
  for (const { id, kind } of page.elements) if (kind === 'connector') page.drawn.add(id)
}
