import type { PdfBox } from '../document/box'
import type { FieldCalculation, FieldFormat } from '../model'

export type PdfFieldValue = string | boolean | readonly string[]

/** A place where a form field stands on a page. */
export interface PdfFormWidget {
  readonly id: string
  readonly pageNumber: number
  /** Fields of a page are filled in by this order. */
  readonly order: number
  readonly hidden: boolean
  readonly rect: PdfBox
  /** What a check box or radio button stands for. */
  readonly exportValue?: string
  /** 0 is as large as fits. */
  readonly fontSize: number
  readonly color: string
  /** In points, where the field has a colour for its frame. */
  readonly frameWidth: number
  readonly align: 'left' | 'center' | 'right'
  /** Degrees by which its text is turned clockwise on the page as it is shown. */
  readonly rotation: 0 | 90 | 180 | 270
}

export interface PdfFormField {
  readonly name: string
  readonly type: 'text' | 'choice' | 'checkbox' | 'radio' | 'unsupported'
  readonly value: PdfFieldValue
  readonly readOnly: boolean
  readonly widgets: readonly PdfFormWidget[]
  readonly label?: string
  /** How the form works it out from other fields. */
  readonly calculation?: FieldCalculation
  readonly format?: FieldFormat
  readonly required?: boolean
  readonly multiline?: boolean
  readonly password?: boolean
  readonly comb?: boolean
  /** It takes no more text than can be seen at once. */
  readonly fixed?: boolean
  readonly multiple?: boolean
  /** Its options stand one below the other, instead of opening. */
  readonly listed?: boolean
  /** Other texts than the options may be typed. */
  readonly editable?: boolean
  readonly maxLength?: number
  readonly options?: readonly { readonly value: string; readonly label: string }[]
}

export interface PdfComment {
  readonly id: string
  readonly type: string
  readonly pageNumber: number
  readonly rect: PdfBox
  /** The annotation that it answers. */
  readonly parentId?: string
  readonly contents: string
  readonly author: string
  readonly subject: string
  readonly date: string
  readonly color?: string
  readonly done: boolean
  readonly editable: boolean
}

/** What can be edited in a file. */
export interface PdfEditingSnapshot {
  readonly fields: readonly PdfFormField[]
  readonly annotations: readonly PdfComment[]
}

export interface PdfFieldEdit {
  readonly name: string
  readonly value: PdfFieldValue
}

/** What a field held until somebody entered something else. */
export interface PdfFieldStep extends PdfFieldEdit {
  /** The same for all that is typed in one go. */
  readonly typing?: number
}

export type PdfAnnotationKind = 'Text' | 'FreeText' | 'Highlight' | 'Underline' | 'StrikeOut' | 'Square' | 'Circle'

export type PdfAnnotationEdit =
  | {
      readonly operation: 'add'
      readonly type: PdfAnnotationKind
      readonly pageNumber: number
      readonly rect: PdfBox
      /** Of marked text: each of its lines. */
      readonly rects?: readonly PdfBox[]
      readonly contents: string
      readonly author?: string
      readonly color?: string
      readonly subject?: string
      readonly done?: boolean
      readonly parentId?: string
    }
  | {
      readonly operation: 'update'
      readonly id: string
      readonly contents?: string
      readonly author?: string
      readonly color?: string
      readonly rect?: PdfBox
      readonly done?: boolean
      /** Who settles the thread, unless it is its author. */
      readonly doneBy?: string
    }
  | { readonly operation: 'remove'; readonly id: string }

/** Either values for form fields, or changes to comments and marks. */
export type PdfEdits =
  | { readonly fields: readonly PdfFieldEdit[] }
  | { readonly annotations: readonly PdfAnnotationEdit[] }

/** Regions of a page that are to be made unreadable, once somebody has approved them. */
export interface PdfRedactionCandidate {
  readonly id: string
  readonly pageNumber: number
  readonly rects: readonly PdfBox[]
  readonly text?: string
  readonly status: 'pending' | 'approved' | 'rejected'
  readonly source: 'manual' | 'ai'
}
