/*
 * Two JSON schema shapes describe a box on a page, one in points and one in fractions of the page.
 * Beside them, small functions convert a box between the two units, test two boxes for overlap and
 * reject a fractional box that runs off its page. Both units share the type PdfBox, so the caller
 * has to keep track of which one a box is in.
 */
import type { AiSchemaRecord } from '@/core/ai'
import type { PdfBox } from '../document/box'
import { pdfAiError } from './paging'

/** How places on a page are told in points. */
export const pointSpace = {
  unit: 'pt',
  origin: 'topLeft',
  description: 'PDF points from the top-left corner of the displayed page.',
} as const

/**
 * The order of the rows becomes the order of `required`, and a schema made here refuses extra
 * properties.
 */
const region = (fields: readonly (readonly [string, string, object])[]): AiSchemaRecord => ({
  type: 'object',
  properties: Object.fromEntries(
    fields.map(([name, description, bounds]) => [name, { type: 'number', ...bounds, description }]),
  ),
  required: fields.map(([name]) => name),
  additionalProperties: false,
})

export const pointRegion = region([
  ['x', 'Left edge in PDF points from the page origin.', { minimum: 0 }],
  ['y', 'Top edge in PDF points from the page origin.', { minimum: 0 }],
  ['width', 'Region width in PDF points; must be greater than zero.', { exclusiveMinimum: 0 }],
  ['height', 'Region height in PDF points; must be greater than zero.', { exclusiveMinimum: 0 }],
])

export const normalizedRegion = region([
  ['x', 'Normalized left edge from 0 to 1.', { minimum: 0, maximum: 1 }],
  ['y', 'Normalized top edge from 0 to 1.', { minimum: 0, maximum: 1 }],
  ['width', 'Normalized region width greater than 0 and at most 1.', { exclusiveMinimum: 0, maximum: 1 }],
  ['height', 'Normalized region height greater than 0 and at most 1.', { exclusiveMinimum: 0, maximum: 1 }],
])

interface Size {
  readonly width: number
  readonly height: number
}

/**
 * On a page 600 points wide, x 0.5 becomes 300. The vertical values scale by the height instead.
 */
export const inPoints = (box: PdfBox, { width, height }: Size): PdfBox => ({
  x: box.x * width,
  y: box.y * height,
  width: box.width * width,
  height: box.height * height,
})

/**
 * Reverses inPoints for the same size; neither side may be zero, since both divide.
 */
export const inShares = (box: PdfBox, { width, height }: Size): PdfBox => ({
  x: box.x / width,
  y: box.y / height,
  width: box.width / width,
  height: box.height / height,
})

/**
 * The comparisons are strict, so boxes that merely touch don't meet: with x 0 and width 10 against
 * x 10, 10 < 10 fails.
 */
export const meets = (first: PdfBox, second: PdfBox): boolean =>
  first.x < second.x + second.width &&
  second.x < first.x + first.width &&
  first.y < second.y + second.height &&
  second.y < first.y + first.height

/** Fails for a box of fractions that reaches beyond its page. */
export function assertInsidePage(box: PdfBox, path = 'bbox'): void {
  // The slack absorbs rounding in the sum: 1.000005 passes, 1.00002 fails.
  if (box.x + box.width <= 1.00001 && box.y + box.height <= 1.00001) return
  throw pdfAiError('InvalidArgument', `${path} must describe a positive region inside the page.`, { path })
}
