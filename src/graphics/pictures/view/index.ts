export { svgSource } from './svg-source'
