export { createIccConverter, type IccColourSource, type IccConverter } from './icc-converter'
export {
  changeColor,
  type Channels,
  type ColorElement,
  colorChangeAmount,
  colorElementOf,
  cssOfChannels,
  drawingColorOf,
  hexOfChannels,
  isDrawingColor,
  opaque,
  presetColor,
} from './drawing-color'
