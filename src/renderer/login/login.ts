/*
 * Holds the state behind the login pages in one store and offers the actions that change it. The
 * pairing and external bindings write their views into it through callbacks, while a timer turns
 * the welcome theme. A change of screen, theme or picker goes on to rotate, which drops the old
 * timer and decides anew. The owner must call close at the end, or the timer and the bindings live
 * on.
 */
import { WELCOME_THEMES, type WelcomeTheme } from '@quorl/ui-shared/i18n'
import type {
  ExternalLoginClient,
  ExternalLoginState,
  LoginChannel,
  PairLoginClient,
} from '../../bridge/login/index.ts'
import { createStore } from '../state/index.ts'
import { bindExternalLogin } from './external/external-login-binding.ts'
import type { LanguageChoice } from './language-items.ts'
import { bindPairLogin, initialPairLoginView, type PairLoginView } from './pair-login-binding.ts'

const WELCOME_ROTATION_MS = 3000

export interface LoginView {
  readonly login: PairLoginView
  /** While it is under way, it is shown in place of the others. */
  readonly external: ExternalLoginState
  readonly selectedTheme: WelcomeTheme
  /** Picked by hand, so that it is worth telling. */
  readonly themeChosen: boolean
  readonly language: LanguageChoice
  readonly pickerOpen: boolean
}

/**
 * Wraps round: after the last theme, the index modulo the length is 0, which gives the first
 * again.
 */
const themeAfter = (theme: WelcomeTheme): WelcomeTheme =>
  WELCOME_THEMES[(WELCOME_THEMES.indexOf(theme) + 1) % WELCOME_THEMES.length]

/** What the login pages know and do. The chosen language is forgotten with them. */
export function createLogin(pairLogin: PairLoginClient, externalLogin?: ExternalLoginClient) {
  const view = createStore<LoginView>({
    login: initialPairLoginView,
    external: { phase: 'idle' },
    selectedTheme: 'login',
    themeChosen: false,
    language: 'system',
    pickerOpen: false,
  })
  // At most one timer is pending, since rotate clears this one before it sets another.
  let rotation: ReturnType<typeof setTimeout> | undefined

  /** Every theme stays its full time, however it came, and while nothing covers it. */
  function rotate(): void {
    clearTimeout(rotation)
    const { login, pickerOpen, selectedTheme } = view.get()
    if (login.screen !== 'welcome' || pickerOpen) return
    // The theme caught here can't go stale, because showTheme, the one place that changes it,
    // replaces the timer.
    rotation = setTimeout(() => showTheme(themeAfter(selectedTheme), false), WELCOME_ROTATION_MS)
  }

  function showTheme(selectedTheme: WelcomeTheme, themeChosen: boolean): void {
    view.update({ selectedTheme, themeChosen })
    rotate()
  }

  function openPicker(pickerOpen: boolean): void {
    view.update({ pickerOpen })
    rotate()
  }

  const binding = bindPairLogin(pairLogin, (login) => {
    // Read before the update, for comparison: snapshots that leave the screen as it is mustn't
    // restart the 3000 ms.
    const { screen } = view.get().login
    view.update({ login })
    if (login.screen !== screen) rotate()
  })
  const external =
    externalLogin && bindExternalLogin(externalLogin, (external) => view.update({ external }))
  // The binding first reports the 'welcome' screen that the store has already, which sets no
  // timer, so the first start is made here.
  rotate()

  async function returnToPairing(): Promise<void> {
    binding.suspend() // so that the welcome page doesn't show in between
    if (await external?.leave()) await binding.start()
  }

  return {
    view,
    returnToPairing,
    start: binding.start,
    refresh: binding.refresh,
    dismissFailure: binding.dismissFailure,

    async chooseMethod(channel: LoginChannel): Promise<void> {
      if (!external) return
      binding.suspend()
      // A start that yields false leads back through returnToPairing, which asks for a new phone
      // code once leave() has yielded true.
      if (!(await external.start(channel))) await returnToPairing()
    },

    back(): void {
      // Closing the picker sets no timer while the pairing screen shows; the change to 'welcome'
      // in binding.back() does.
      openPicker(false)
      binding.back()
      void external?.leave()
    },

    chooseTheme: (theme: WelcomeTheme) => showTheme(theme, true),
    openPicker: () => openPicker(true),
    closePicker: () => openPicker(false),

    chooseLanguage(language: LanguageChoice): void {
      view.update({ language })
      openPicker(false)
    },

    close(): void {
      clearTimeout(rotation)
      binding.dispose()
      external?.close()
    },
  }
}
