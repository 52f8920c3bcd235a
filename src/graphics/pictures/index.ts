export { encodePng } from './png'
