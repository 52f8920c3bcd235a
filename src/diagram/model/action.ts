import type {
  ShapeDataField,
  VsdxComment,
  VsdxElement,
  VsdxElementChanges,
  VsdxHyperlink,
  VsdxImage,
  VsdxShape,
} from './element'
import type { VsdxPage } from './page'

export type VsdxAlignment =
  | 'left'
  | 'center'
  | 'right'
  | 'top'
  | 'middle'
  | 'bottom'
  | 'distributeHorizontal'
  | 'distributeVertical'

export type VsdxArrangement = 'bringToFront' | 'bringForward' | 'sendBackward' | 'sendToBack'
export type VsdxAxis = 'horizontal' | 'vertical'

/** Ids settled beforehand, as when several people write in one drawing. `sourceShapeId` is below 0. */
export interface CarriedIdentity {
  readonly id: string
  readonly sourceShapeId: number
}

/** `id` and `sourceShapeId` of an element on the page that it moves to. */
export interface CarriedMove extends Partial<CarriedIdentity> {
  readonly elementId: string
  readonly sourceShapeId: number
}

export interface CarriedGroup {
  readonly from: string
  readonly to: string
}

export type VsdxPageChanges = Partial<
  Pick<VsdxPage, 'name' | 'width' | 'height' | 'backgroundPageId' | 'theme' | 'description'>
>

interface OnPage {
  readonly pageId: number
}

interface OnElement extends OnPage {
  readonly elementId: string
}

interface OnElements extends OnPage {
  readonly elementIds: readonly string[]
}

/** Names of fields to remove, for actions that travel as JSON. */
interface Unsetting {
  readonly unset?: readonly string[]
}

interface ActionMembers {
  'element.add': OnPage & { readonly element: VsdxElement }
  'element.update': OnElement & Unsetting & { readonly changes: VsdxElementChanges }
  'elements.update': OnPage & { readonly elements: readonly VsdxElement[] }
  'elements.delete': OnElements
  'elements.move': OnElements & { readonly dx: number; readonly dy: number }
  'elements.align': OnElements & { readonly alignment: VsdxAlignment }
  'elements.arrange': OnElements & { readonly mode: VsdxArrangement }
  'elements.rotate': OnElements & { readonly degrees: number }
  'elements.flip': OnElements & { readonly axis: VsdxAxis }
  'elements.space': OnElements & { readonly axis: VsdxAxis; readonly spacing?: number }
  'elements.group': OnElements & { readonly groupId?: string }
  'elements.ungroup': OnElements
  'elements.duplicate': OnElements & {
    readonly offsetX?: number
    readonly offsetY?: number
    readonly identities?: readonly CarriedIdentity[]
    readonly groupIds?: readonly CarriedGroup[]
  }
  'image.insert': OnPage & { readonly image: VsdxImage }
  'text-box.insert': OnPage & { readonly textBox: VsdxShape }
  'shape-data.set': OnElement & { readonly field: ShapeDataField }
  'shape-data.remove': OnElement & { readonly fieldName: string }
  'comment.add': OnPage & { readonly elementId?: string; readonly comment: VsdxComment }
  'comment.update': OnPage &
    Unsetting & {
      readonly elementId?: string
      readonly commentId: string
      readonly changes: Partial<Pick<VsdxComment, 'text' | 'resolved'>>
    }
  'comment.delete': OnPage & { readonly elementId?: string; readonly commentId: string }
  'hyperlink.set': OnElement & { readonly hyperlink?: VsdxHyperlink }
  'elements.move-to-page': OnElements & {
    readonly targetPageId: number
    readonly identities?: readonly CarriedMove[]
  }
  'page.add': { readonly page: VsdxPage; readonly index?: number }
  'page.update': OnPage & Unsetting & { readonly changes: VsdxPageChanges }
  'page.move': OnPage & { readonly index: number }
  'page.delete': OnPage
}

export type VsdxActionType = keyof ActionMembers
export type VsdxActionOf<T extends VsdxActionType> = { readonly type: T } & ActionMembers[T]
/** One change to a drawing. Several that are applied together succeed or fail as one. */
export type VsdxAction = { [T in VsdxActionType]: VsdxActionOf<T> }[VsdxActionType]

export interface VsdxActionDescriptor {
  readonly type: VsdxActionType
  readonly title: string
  readonly description: string
  /** Members that must be there. */
  readonly required: readonly string[]
  readonly mutates: true
}

const describe = (
  type: VsdxActionType,
  title: string,
  description: string,
  required: string,
): VsdxActionDescriptor => ({
  type,
  title,
  description,
  required: required.split(' '),
  mutates: true,
})

export const VSDX_ACTION_DESCRIPTORS: readonly VsdxActionDescriptor[] = [
  describe('element.add', 'Add element', 'Add a shape, connector, or image to a page.', 'pageId element'),
  describe('element.update', 'Update element', 'Update one drawing element by stable ID.', 'pageId elementId changes'),
  describe(
    'elements.update',
    'Update elements',
    'Replace geometry and formatting for multiple elements.',
    'pageId elements',
  ),
  describe('elements.delete', 'Delete elements', 'Delete drawing elements by stable IDs.', 'pageId elementIds'),
  describe('elements.move', 'Move elements', 'Move elements by a CSS-pixel delta.', 'pageId elementIds dx dy'),
  describe('elements.align', 'Align elements', 'Align or distribute drawing elements.', 'pageId elementIds alignment'),
  describe('elements.arrange', 'Arrange elements', 'Change drawing z-order.', 'pageId elementIds mode'),
  describe(
    'elements.rotate',
    'Rotate elements',
    'Rotate selected elements around their shared center.',
    'pageId elementIds degrees',
  ),
  describe(
    'elements.flip',
    'Flip elements',
    'Flip selected elements around their shared center.',
    'pageId elementIds axis',
  ),
  describe(
    'elements.space',
    'Space elements',
    'Apply equal or precise spacing between selected elements.',
    'pageId elementIds axis',
  ),
  describe('elements.group', 'Group elements', 'Assign selected elements to one semantic group.', 'pageId elementIds'),
  describe(
    'elements.ungroup',
    'Ungroup elements',
    'Remove semantic grouping from selected elements.',
    'pageId elementIds',
  ),
  describe(
    'elements.duplicate',
    'Duplicate elements',
    'Duplicate selected elements with stable new IDs.',
    'pageId elementIds',
  ),
  describe('image.insert', 'Insert picture', 'Insert an embedded picture on a page.', 'pageId image'),
  describe('text-box.insert', 'Insert text box', 'Insert an editable text box on a page.', 'pageId textBox'),
  describe(
    'shape-data.set',
    'Set shape data',
    'Create or update one typed Shape Data field.',
    'pageId elementId field',
  ),
  describe('shape-data.remove', 'Remove shape data', 'Remove one Shape Data field.', 'pageId elementId fieldName'),
  describe('comment.add', 'Add comment', 'Add a shape or page comment.', 'pageId comment'),
  describe('comment.update', 'Update comment', 'Update or resolve a comment.', 'pageId commentId changes'),
  describe('comment.delete', 'Delete comment', 'Delete a comment.', 'pageId commentId'),
  describe('hyperlink.set', 'Set hyperlink', 'Set an external or page hyperlink.', 'pageId elementId'),
  describe(
    'elements.move-to-page',
    'Move to page',
    'Move selected elements and internal connectors to another page.',
    'pageId targetPageId elementIds',
  ),
  describe('page.add', 'Add page', 'Add a drawing page.', 'page'),
  describe('page.update', 'Update page', 'Update page name, dimensions, or background.', 'pageId changes'),
  describe('page.move', 'Move page', 'Move a drawing page to a new position.', 'pageId index'),
  describe('page.delete', 'Delete page', 'Delete a page and its elements.', 'pageId'),
]

/** What `page.update` may change. */
export const pageUpdateFields: readonly (keyof VsdxPageChanges)[] = [
  'name',
  'width',
  'height',
  'backgroundPageId',
  'theme',
  'description',
]

/** Ids are those of top-level elements, and "page-" with the number for pages. */
export interface VsdxTransactionResult {
  readonly revision: number
  /** Nothing changed. */
  readonly noop: boolean
  readonly createdIds: readonly string[]
  readonly affectedIds: readonly string[]
  readonly deletedIds: readonly string[]
  readonly transactionId?: string
  readonly source?: VsdxTransactionSource
  readonly actorId?: string
  /** Why a shared drawing didn't take the change. */
  readonly refused?: { readonly reason: string; readonly holder?: string }
}

export type VsdxTransactionSource = 'user' | 'ai' | 'system' | 'collaboration'
