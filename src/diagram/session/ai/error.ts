/*
 * Gives callers coded errors, either by translating a refusal of the kernel or by failing to find
 * a page or element that a command names. The translation returns its error for the caller to
 * throw, while the two lookups throw themselves.
 */
import { aiErrorFactoryOf, createAiErrorClass } from '@/core/ai'
import { OfficeKernelError } from '@/core/kernels'
import { type VsdxElement, type VsdxPage, withMembers } from '../../model'

/** A coded failure for connected applications. */
export const VsdxAiError = createAiErrorClass('VsdxAiError')

export const vsdxAiError = aiErrorFactoryOf(VsdxAiError)

const SHARED_CODES = new Set(['RevisionConflict', 'LimitExceeded', 'NotSupported'])

/** What a refusal of the kernel means to a caller. */
export function refusalOf(error: unknown): unknown {
  // Errors of other kinds pass through unchanged.
  if (!(error instanceof OfficeKernelError)) return error
  const { code, message } = error
  const details = error.details as { readonly path?: string } | undefined
  // Codes outside the shared set become InvalidArgument, with the kernel's own code kept in the
  // details. It is spread last, so it wins over a code already there.
  return vsdxAiError(SHARED_CODES.has(code) ? code : 'InvalidArgument', message, {
    commandIndex: 0,
    details: { ...details, code },
    cause: error,
  })
}

export function pageOf(pages: readonly VsdxPage[], pageId: unknown, commandIndex: number): VsdxPage {
  // Compared strictly, so the text "3" does not find page 3.
  const page = pages.find(({ id }) => id === pageId)
  if (page) return page
  const message = `Unknown VSDX page: ${String(pageId)}. Read pages.get for the pages of the drawing.`
  throw vsdxAiError('InvalidArgument', message, { commandIndex, path: `commands[${commandIndex}].pageId` })
}

export function elementOf(
  elements: readonly VsdxElement[],
  pageId: number,
  elementId: unknown,
  commandIndex: number,
  field = 'elementId',
): VsdxElement {
  const element = elements.find(({ id }) => id === elementId)
  if (element) return element
  // Reached only when no element of the list itself matches. A hit inside a group names that
  // group, so that the caller can address it instead.
  const group = elements.find((one) => withMembers([one]).some(({ id }) => id === elementId))
  const message = group
    ? `Element ${String(elementId)} belongs to the group ${group.id}, with which it goes. By itself it takes only element.update.`
    : `Unknown VSDX element ${String(elementId)} on page ${pageId}.`
  throw vsdxAiError('InvalidArgument', message, { commandIndex, path: `commands[${commandIndex}].${field}` })
}
