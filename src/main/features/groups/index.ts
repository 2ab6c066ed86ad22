/** Groups, as windows make and manage them. */
export {
  type GroupCreateResources,
  type GroupFormPorts,
  type GroupInfoResources,
  groupFormFactories,
} from './form-resources.ts'
