export { pictureBitmap } from './picture-bitmap'
export { svgSource } from './svg-source'
export { lendPictureDecoder, shownUpright, uprightPicture } from './upright-picture'
