/** Left, top, right and bottom in points, y growing upwards, with the page turned as it is shown. */
export type ScriptBox = readonly [number, number, number, number]

/** What the scripts of a document see of it. */
export interface PdfScriptRequest {
  /** The fields by name, as the renderer describes them. */
  readonly objects: Readonly<Record<string, readonly object[]>> | null
  readonly calculationOrder: readonly string[] | null
  readonly appInfo: { readonly platform: string; readonly language: string }
  readonly docInfo: Readonly<Record<string, unknown>> & {
    readonly numPages: number
    readonly actions: object
    readonly fieldObjects: PdfScriptRequest['objects']
    readonly pageBoxes: readonly Readonly<Record<'Media' | 'Crop' | 'Bleed' | 'Trim' | 'Art', ScriptBox>>[]
  }
  /** Of the document, to be run in this order. */
  readonly events: readonly 'Open'[]
}

/** What scripts changed about a widget, or a command to whoever shows the document. */
export interface PdfScriptUpdate {
  readonly command?: string
  /** The object number and "R", with the generation behind it unless it is 0. */
  readonly id?: string
  /** Further widgets of the same field, which change with it. */
  readonly siblings?: readonly string[]
  readonly hidden?: boolean
  /** 0 visible, 1 hidden, 2 not printed, 3 not on screen. */
  readonly display?: number
  readonly print?: boolean
  readonly rect?: readonly number[]
  readonly readonly?: boolean
  readonly value?: unknown
}

export interface PdfScriptReply {
  readonly error?: string
  readonly updates?: readonly PdfScriptUpdate[]
}
