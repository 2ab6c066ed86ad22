/** Groups, as windows make and manage them. */
export {
  type GroupCreateInput,
  type GroupCreateResources,
  type GroupCreationPort,
  type GroupFormPorts,
  type GroupInfoPatch,
  type GroupInfoPort,
  type GroupInfoResources,
  groupFormFactories,
} from './form-resources.ts'
