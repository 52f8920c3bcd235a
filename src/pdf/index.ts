export { pdfContribution } from './contribution'
export { mergePdfRedactionRects, normalizePdfBoundingBox, pdfClientRectsToBoundingBoxes } from './document/box'
export { imageToPdf } from './editing/page-operations'
export { MOBILE_PDF_CONTRIBUTION } from './phone/contribution'
