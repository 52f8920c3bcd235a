export { splitCenterGroupMath } from './center-group'
