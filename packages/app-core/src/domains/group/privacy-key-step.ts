/** Under it stands from which epoch on this device's keys of a privacy group follow each other. */
export const privacyKeyStepKey = (did: string, groupId: string): string =>
  `privacy-key-step.${did}.${groupId}`
