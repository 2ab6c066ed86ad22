/** What the window shows while nobody is signed in. */
export { LoginApplication } from './login-application.tsx'
