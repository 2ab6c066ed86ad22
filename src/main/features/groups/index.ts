/** Groups, as windows make and manage them. */
export { createGroupCreationFeature, type GroupCreationPorts } from './create/feature.ts'
