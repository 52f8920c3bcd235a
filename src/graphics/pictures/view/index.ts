export { pictureBitmap } from './picture-bitmap'
export { picturePixels } from './picture-pixels'
export { svgSource } from './svg-source'
export { lendPictureDecoder, shownUpright, uprightPicture } from './upright-picture'
