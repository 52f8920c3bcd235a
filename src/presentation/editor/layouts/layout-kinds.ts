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
export function layoutKind(
  t: (key: `type.${(typeof LAYOUT_TYPES)[number]}`) => string,
  { type = 'cust' }: Pick<PptxLayout, 'type'>,
): string {
  const known = LAYOUT_TYPES.find((one) => one === type)
  return known ? t(`type.${known}`) : type
}
