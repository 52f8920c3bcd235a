/** A sheet or page of a document, as it is listed by name. */
export interface SheetTab {
  readonly id: string
  readonly name: string
  /** It can't be moved or renamed here. */
  readonly isFixed?: boolean
}
