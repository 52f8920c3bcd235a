export { keepsCursorInSight } from './cursor-in-sight'
