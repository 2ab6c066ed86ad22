/*
 * Draws a labelled field for a group's name with a count of its length. The caller owns the text:
 * each change goes out through `onChange` and has to come back as `name`, from which the count is
 * taken too.
 */
import { AppTextInput } from '@quorl/ui-shared/components'
import { useId } from 'react'
import { GROUP_NAME_MAX_LENGTH } from '../../bridge/groups/index.ts'
import { isEnter } from '../product-ui/index.ts'
import type { GroupCreateText } from './group-create-text.ts'
import './group-name-field.css'

interface GroupNameFieldProps {
  name: string
  labels: Pick<GroupCreateText, 'count' | 'name' | 'namePlaceholder'>
  readOnly?: boolean
  onChange: (name: string) => void
  onEnter?: () => void
}

/** A group's name in a form. */
export function GroupNameField({ name, labels, readOnly, onChange, onEnter }: GroupNameFieldProps) {
  // Ties the label to its input and stays unique when several such fields are drawn.
  const id = useId()
  return (
    <div className="group-name">
      <label htmlFor={id}>{labels.name}</label>
      <div>
        <AppTextInput
          id={id}
          value={name}
          placeholder={labels.namePlaceholder}
          maxLength={GROUP_NAME_MAX_LENGTH}
          readOnly={readOnly}
          onChangeText={onChange}
          onKeyDown={(event) => {
            // An Enter that only confirms what an input method proposes must not submit, so
            // `isEnter` judges the key.
            if (isEnter(event)) onEnter?.()
          }}
        />
        <bdo dir="ltr">{labels.count(name.length, GROUP_NAME_MAX_LENGTH)}</bdo>
      </div>
    </div>
  )
}
