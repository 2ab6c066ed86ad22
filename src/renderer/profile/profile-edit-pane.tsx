/*
 * Draws the pane in which a nickname or a username is typed and saved. ProfileEditPane makes a
 * text editor whose drafts and saves go to the profile control under the field being edited. Field
 * then draws from two sources: the store of that editor for the text and its flags, and the
 * profile's editor state for the issue and the phase. Enter and the save button both end in the
 * same guarded save, while cancelling goes straight to the profile control.
 */
import { AppTextInput, TextFontProvider } from '@quorl/ui-shared/components'
import { FontFamily } from '@quorl/ui-shared/theme'
import { type KeyboardEvent, useId } from 'react'
import type { ProfileEditorState } from '../../bridge/profile/index.ts'
import { isEnter } from '../product-ui/index.ts'
import { useController, useStore } from '../state/index.ts'
import type { OwnProfile } from './own-profile.ts'
import type { ProfileText } from './profile-text.ts'
import { SettingsEditFooter } from './settings-edit-footer.tsx'
import { createTextEditor } from './text-editor.ts'
import './profile-edit-pane.css'

type TextEditorState = Extract<ProfileEditorState, { status: 'nickname' | 'username' }>

interface ProfileEditPaneProps {
  editor: TextEditorState
  control: OwnProfile
  labels: ProfileText
}

/** Lets the nickname or the username be typed. Each has a pane of its own. */
export function ProfileEditPane({ editor, control, labels }: ProfileEditPaneProps) {
  const field = editor.status
  // useController may have nothing to give yet, so the pane draws only once there is an editor.
  const text = useController(() =>
    createTextEditor({
      value: editor.value,
      draft: (value) => control.draft(field, value),
      save: (value) => control.saveText(field, value),
    }),
  )
  return (
    text && (
      <Field text={text} editor={editor} labels={labels} onCancel={() => control.cancelEdit()} />
    )
  )
}

interface FieldProps {
  text: ReturnType<typeof createTextEditor>
  editor: TextEditorState
  labels: ProfileText
  onCancel: () => void
}

const FONT = { fontFamily: FontFamily.regular }

function Field({ text, editor, labels, onCancel }: FieldProps) {
  const { text: value, isSending, hasFailed } = useStore(text.view)
  const [fieldId, errorId] = [useId(), useId()]
  // Only the state of the username carries an issue, so a nickname never shows one.
  const issue = editor.status === 'username' ? editor.issue : null
  // These two can be seen from the text itself and block saving. 'taken' and 'network' show their
  // message too, but leave the button on so that the same name can be tried again.
  const isInvalid = issue === 'characters' || issue === 'too-short'
  const isBusy = isSending || editor.phase === 'saving'
  // A failure outranks an issue: a username that is 'taken' and whose save has failed shows only
  // saveFailed.
  const error =
    hasFailed || editor.phase === 'failed'
      ? labels.saveFailed
      : issue && labels.usernameIssues[issue]

  function save(): void {
    // Enter does not pass through the button, so its disabled state has to be checked again here.
    if (!isBusy && !isInvalid) void text.save()
  }

  function press(event: KeyboardEvent): void {
    if (!isEnter(event)) return
    event.preventDefault()
    save()
  }

  return (
    <>
      <div className="profile-edit" aria-busy={isBusy}>
        <label htmlFor={fieldId}>{labels[editor.status]}</label>
        <TextFontProvider policy={FONT}>
          <AppTextInput
            id={fieldId}
            autoFocus
            autoCapitalize="off"
            autoCorrect="off"
            autoComplete="off"
            spellCheck={false}
            dir="auto"
            value={value}
            readOnly={isBusy}
            aria-invalid={isInvalid}
            aria-describedby={error ? errorId : undefined}
            style={{ fontSize: 14, lineHeight: 20 }}
            onChangeText={text.change}
            onCompositionStart={text.compose}
            onCompositionEnd={({ currentTarget }) => text.endComposition(currentTarget.value)}
            onKeyDown={press}
          />
        </TextFontProvider>
        {error && (
          <p role="alert" id={errorId}>
            {error}
          </p>
        )}
      </div>
      <SettingsEditFooter
        secondary={labels.cancel}
        primary={labels.save}
        disableSecondary={editor.phase === 'saving' && editor.isFinal}
        disablePrimary={isBusy || isInvalid}
        onSecondary={onCancel}
        onPrimary={save}
      />
    </>
  )
}
