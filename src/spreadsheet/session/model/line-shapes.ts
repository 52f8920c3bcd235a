/**
 * Shapes without a surface, by their `shapeType`. They run from the upper left of their box to the lower right, unless
 * mirrored.
 */
export const isLineShape = (shapeType = ''): boolean =>
  /^(?:line|arrow|connector|(?:straight|bent|curved)Connector\d)$/.test(shapeType)
