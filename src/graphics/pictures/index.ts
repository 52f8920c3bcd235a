export { withoutInkProfile } from './ink-profile'
export { encodePng } from './png'
export { pictureTypeOf, type PictureType } from './type'
