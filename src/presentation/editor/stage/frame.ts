export {
  type Frame,
  frameOf,
  outerBox,
  type ResizeRules,
  resizeFrame,
  scaledInto,
  snappedRotation,
  turnedAround,
} from '@/graphics/shapes'
