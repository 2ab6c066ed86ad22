/** Groups, as windows make and manage them. */
export {
  type GroupCreateResources,
  type GroupFormPorts,
  groupFormFactories,
} from './form-resources.ts'
