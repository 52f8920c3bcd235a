import type { PptxLayout } from '../../model'

/** The kinds of layouts that have a name here, as files write them. */
export const LAYOUT_TYPES = [
  'title',
  'obj',
  'secHead',
  'twoObj',
  'twoTxTwoObj',
  'titleOnly',
  'blank',
  'objTx',
  'picTx',
  'vertTx',
  'vertTitleAndTx',
  'cust',
] as const

/** What people call the kind of a layout; others keep the name that the file has for them. */
export function layoutKind(t: (key: string) => string, { type = 'cust' }: Pick<PptxLayout, 'type'>): string {
  return (LAYOUT_TYPES as readonly string[]).includes(type) ? t(`type.${type}`) : type
}
