import { type CoauthoringClient, scopeId } from '@/core/collaboration'
import { personInitials } from '@/ui/base'
import { type TypedTexts, useTypedTexts } from '@/ui/document'
import {
  changesWithin,
  type ShapeTextSlot,
  type VsdxElement,
  type VsdxElementChanges,
  type VsdxPage,
  type VsdxShape,
} from '../model'
import type { DrawingBinding } from './drawing-binding'
import { memberOf, textChanges, textOf } from './element-text'

/** A text that is being typed: of an element, of a member of it, or of one of the fields of its outline. */
export interface TypingPlace {
  readonly pageId: number
  readonly elementId: string
  readonly memberId?: string
  readonly slotId?: string
}

/** What is typed into a drawing, until it has arrived there. */
export type DrawingTexts = TypedTexts<TypingPlace>

const slotOf = (element: VsdxElement, slotId: string) =>
  element.kind === 'shape' ? element.geometry?.textSlots?.find(({ id }) => id === slotId) : undefined

export const textAt = (element: VsdxElement, slotId?: string): string =>
  slotId === undefined ? textOf(element) : (slotOf(element, slotId)?.text ?? '')

const elementAt = (pages: readonly VsdxPage[], { pageId, elementId }: TypingPlace) =>
  pages.find(({ id }) => id === pageId)?.elements.find(({ id }) => id === elementId)

/** Nothing when the place isn't there. */
export function textIn(pages: readonly VsdxPage[], place: TypingPlace): string | undefined {
  const element = elementAt(pages, place)
  const found = element && memberOf(element, place.memberId)
  return found && textAt(found.member, place.slotId)
}

/** The same, but nothing where the element is hidden, too: nobody would see what is typed there. */
export function seenTextIn(pages: readonly VsdxPage[], place: TypingPlace): string | undefined {
  const element = elementAt(pages, place)
  const isHidden = element?.hidden || (element && memberOf(element, place.memberId)?.member.hidden)
  return isHidden ? undefined : textIn(pages, place)
}

export function textChangesAt(target: VsdxElement, text: string, slotId?: string): VsdxElementChanges {
  if (slotId === undefined) return textChanges(target, text)
  const { geometry, sourceStencilId } = target as VsdxShape
  const textSlots = geometry!.textSlots!.map((slot) => (slot.id === slotId ? { ...slot, text } : slot))
  const isPerson = sourceStencilId?.endsWith('orgchart_initials_u')
  return { geometry: { ...geometry!, textSlots: isPerson ? withInitials(textSlots, geometry!.textSlots!) : textSlots } }
}

/** Boxes of people hold a name, a role and initials. These are the name's until somebody writes others. */
function withInitials(slots: readonly ShapeTextSlot[], before: readonly ShapeTextSlot[]) {
  // Some write a title below the name.
  const [old = '', name = ''] = [before, slots].map(([first]) => first?.text?.trim().split('\n')[0])
  const initials = personInitials(name)
  if (old === name || !initials) return slots
  const isOwn = (text = '') => old.trim() !== '' && text !== 'AB' && text !== personInitials(old)
  return slots.map((slot, index) => (index === 2 && !isOwn(slot.text) ? { ...slot, text: initials } : slot))
}

type Sharing = Pick<
  CoauthoringClient<object, unknown>,
  'isPreparing' | 'tellRollbacks' | 'latestEdit' | 'holderOf' | 'ended'
>

export function useDrawingTexts(
  drawing: DrawingBinding,
  session: () => Sharing | undefined,
  onGone?: (typed: { readonly to: string }) => void,
): DrawingTexts {
  const sharing = () => (session()?.ended === false ? session() : undefined)

  return useTypedTexts<TypingPlace>({
    onGone,
    sharing,
    isTaken: ({ pageId }) => sharing()?.holderOf([scopeId(['page', pageId])]) !== undefined,
    ownSteps: drawing.ownSteps,
    textAt: (place) => textIn(drawing.pages.value, place),
    put(place, text, { continuesStep = false, isAhead: isLate = false } = {}) {
      const { pageId, elementId, memberId, slotId } = place
      const before = sharing()?.latestEdit
      const element = elementAt(drawing.pages.value, place)!
      const changes = changesWithin(element, memberId, textChangesAt(memberOf(element, memberId)!.member, text, slotId))
      if (!drawing.run([{ type: 'element.update', pageId, elementId, changes }], { continuesStep, isLate }))
        return undefined
      const latest = sharing()?.latestEdit
      return latest === before ? '' : latest
    },
  })
}
