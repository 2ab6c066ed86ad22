/** For the shell: from now on, whoever wants something of the keyring waits for its password. */
export const LOCK_KEYRING = `dbus-send --session --print-reply --dest=org.freedesktop.secrets \\
  /org/freedesktop/secrets org.freedesktop.Secret.Service.Lock \\
  array:objpath:/org/freedesktop/secrets/collection/login`
