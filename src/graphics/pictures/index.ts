export { withoutInkProfile } from './ink-profile'
export { keepPhotoNotes } from './photo-notes'
export { encodePng } from './png'
export { isHeic, pictureTypeOf, type PictureType } from './type'
