export { wordAttributes, wordClasses, wordProperties } from './marks'
