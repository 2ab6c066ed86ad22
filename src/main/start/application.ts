import { UI_LOCALES } from '@quorl/ui-shared/locales'

/** What systems know the program by. */
export const APPLICATION = {
  /** On Windows. */
  appId: 'com.tarnholm.quorl.desktop',
  productName: 'Quorl',
  executableName: 'quorl-desktop',
  /** Of the directory that holds all the program's data. */
  profileName: 'Quorl Desktop',
  languages: UI_LOCALES.map(({ code }) => code),
}
