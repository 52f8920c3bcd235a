export { type EditStep, shortestEditScript } from './edit-script'
