export { createIccConverter, type IccColourSource, type IccConverter } from './icc-converter'
