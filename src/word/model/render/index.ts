export * from './header-footer-listing'
export * from './html'
export * from './markdown'
export { seenPicture } from './seen-picture'
