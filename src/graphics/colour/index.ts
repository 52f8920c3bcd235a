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
