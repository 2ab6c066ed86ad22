/*
 * Draws the self-check page: facts about the runtime, the connection status, two groups of
 * buttons, and the last result and error. What changes comes from the control's store. A button
 * calls one of the control's actions, and the outcome returns through useStore as a new drawing.
 * Status and result are printed as JSON under fixed test ids, so they can be read as data too.
 */
import { AppText, PrimaryButton, Spinner } from '@quorl/ui-shared/components'
import { C, T } from '@quorl/ui-shared/theme'
import type { ReactNode } from 'react'
import type { DesktopRuntime } from '../../bridge/index.ts'
import { useStore } from '../state/index.ts'
import type { FoundationCheck as Control, FoundationState } from './foundation-check.ts'
import './foundation-check.css'

/**
 * The color follows the spread, so a given one wins over whatever T.body holds.
 */
const Line = ({ id, color, children }: { id?: string; color?: string; children: ReactNode }) => (
  <AppText as="p" data-testid={id} style={{ ...T.body, color }}>
    {children}
  </AppText>
)

interface CheckButtonProps {
  id: string
  label: string
  disabled: boolean
  onPress: () => void
}

/**
 * The id goes to the wrapper and the other props to the button itself, so whoever looks up the
 * test id finds the wrapper and has to look inside it.
 */
const CheckButton = ({ id, ...button }: CheckButtonProps) => (
  <div data-testid={id}>
    <PrimaryButton {...button} />
  </div>
)

const statusOf = ({ connected, subscribed, events, check, snapshot, identity }: FoundationState) =>
  JSON.stringify({
    connected,
    subscribed,
    events,
    version: check?.version ?? '待连接',
    instance: check?.instance ?? null,
    coreSession: snapshot?.session ?? null,
    revision: snapshot?.revision ?? null,
    identity: identity?.status ?? '待查询',
    capabilities: identity?.capabilities ?? null,
  })

interface FoundationCheckProps {
  /**
   * Made by the caller, who also closes it. This component just reads its store and calls its
   * actions.
   */
  control: Control
  runtime: DesktopRuntime
}

/** A tool for whoever looks after an installation. It says all there is, and says it in Chinese. */
export function FoundationCheck({ control, runtime }: FoundationCheckProps) {
  const state = useStore(control.view)
  const { busy, check, error } = state
  const { platform, shellVersion, sandboxed } = runtime
  // Taken from the runtime and not from the store, so they are there before anything is connected.
  const facts = [
    `平台：${platform}`,
    `Quorl Shell：${shellVersion}`,
    `沙箱：${sandboxed ? '开启' : '关闭'}`,
  ]
  // One busy flag disables the whole set, in step with the control, which would drop a second call
  // anyway. The id "write" becomes foundation-write.
  const button = (id: string, label: string, onPress: () => void) => (
    <CheckButton id={`foundation-${id}`} label={label} disabled={busy} onPress={onPress} />
  )

  return (
    <main className="foundation-check">
      <AppText as="h1" style={{ ...T.body, fontSize: 22, lineHeight: 32 }}>
        桌面基础能力技术验证
      </AppText>
      <Line>阶段 B 自检入口。不是产品登录或聊天页面；不会创建业务账号或发送真实消息。</Line>
      <Line>{facts.join(' · ')}</Line>
      <Line id="foundation-status">{statusOf(state)}</Line>
      <div className="foundation-check-buttons">
        {button('connect', '连接 / 刷新状态', control.refresh)}
        {button('subscribe', '订阅快照', control.subscribe)}
        {button('unsubscribe', '取消订阅', control.unsubscribe)}
        {button('disconnect', '断开连接', control.disconnect)}
      </div>
      <Line>
        自检数据与业务数据隔离。先写入，再通过菜单“退出”完全退出应用；重启后连接并校验，检查是否从上一进程恢复。校验后可清理自检数据。
      </Line>
      <div className="foundation-check-buttons">
        {button('write', '写入自检数据', control.write)}
        {button('verify', '校验已保存数据', control.verify)}
        {button('clear', '清理自检数据', control.clear)}
      </div>
      <Line id="foundation-result">{JSON.stringify(check ?? { phase: 'idle' })}</Line>
      {busy && <Spinner />}
      <Line id="foundation-error" color={C.inkAccent}>
        {error || '无错误'}
      </Line>
      <Line>
        错误会保留，不会自动覆盖旧材料或降级明文。清理仅删除本自检的固定数据库和存储键。窗口刷新或重开后，重新连接即可查询主进程状态。
      </Line>
    </main>
  )
}
