/*
 * Throws InvalidAction for an unknown preset shape in updateShapeType and for a refused link
 * scheme in updateElementHyperlink; actions of other types pass.
 */
import { KernelFailure } from '@/kernels/frame'
import { isPptxShapeName } from '@/presentation/model'

const SCHEMES = /^(?:https?|mailto|tel|ftp):/i

/** Refuses links that lead nowhere safe, and shapes that there aren't. */
export function checkAction({ type, hyperlink, shapeType }: Readonly<Record<string, unknown>>): void {
  if (type === 'updateShapeType' && !isPptxShapeName(String(shapeType))) {
    throw new KernelFailure(
      'InvalidAction',
      `Unknown shape type "${String(shapeType)}". Use the name of a preset shape.`,
    )
  }
  if (type !== 'updateElementHyperlink' || typeof hyperlink !== 'string' || hyperlink === '') return
  if (/^[a-z][a-z\d+.-]*:/i.test(hyperlink) && !SCHEMES.test(hyperlink)) {
    const scheme = hyperlink.slice(0, hyperlink.indexOf(':'))
    throw new KernelFailure(
      'InvalidAction',
      `Links of the kind "${scheme}:" are refused. Use http, https, mailto, tel or ftp, or a slide.`,
    )
  }
}
