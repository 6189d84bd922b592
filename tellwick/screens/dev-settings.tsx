/*
 * Shows the settings panel of the development mode and the fallback for text that could not be
 * copied. `DevSettings` observes `dev`, so the checkbox, the warning and the connection lines
 * follow its state, while changes go back through its methods. `RefusedText` stands apart from
 * that state: it gets its text as a prop and selects all of it on focus, ready for copying by
 * hand.
 */
import type { DevMode, DevModeState } from '../dev/dev-mode'
import { useObserved } from './use-observed'

/** Where reports go, and whether they are copied instead. */
export function DevSettings({ dev }: { dev: DevMode }) {
  // `canToggle` is read from `dev` itself, not from the observed state, and decides both whether
  // the checkbox is enabled and which explanation is shown.
  const { isOn, connection } = useObserved(dev)
  return (
    <div className="twk-panel twk-dev" role="dialog" aria-label="피드백 설정" data-twk-dev-settings="">
      <label className="twk-dev-toggle">
        <input
          type="checkbox"
          checked={isOn}
          disabled={!dev.canToggle}
          onChange={({ target }) => dev.toggle(target.checked)}
        />
        <span>
          <b>개발용 모드</b>
          <small>
            켜면 제보를 수집처로 보내지 않고 <b>클립보드로 복사</b>합니다. 붙여넣으면 화면·요소· 컴포넌트·소스
            경로가 같이 나옵니다.
          </small>
        </span>
      </label>
      <div className="twk-where" data-twk-connection="">
        <b>보내는 곳</b>
        <ConnectionLines connection={connection} />
        {isOn && <b className="twk-off">지금은 어디에도 안 보냅니다 — 개발용 모드가 켜져 있습니다.</b>}
      </div>
      <small>
        {dev.canToggle ? (
          <>
            개발용 모드는 로컬(<code>localhost</code>)에서만 켤 수 있습니다. 배포된 화면에서 실사용자가 켜면
            그 사람 제보가 어디에도 안 남기 때문입니다.
          </>
        ) : (
          <>
            여기서는 <b>보기만</b> 됩니다. 개발용 모드는 로컬(<code>localhost</code>)에서만 켤 수 있습니다 —
            실사용자가 켜면 그 사람 제보가 어디에도 안 남기 때문입니다.
          </>
        )}
      </small>
      <div className="twk-end">
        <button type="button" className="twk-button small" onClick={() => void dev.toggleSettings()}>
          닫기
        </button>
      </div>
    </div>
  )
}

/**
 * The string states must be handled first. After these returns `connection` can only be the object
 * that is taken apart below. Each missing part has its own words: a connected team without a name
 * becomes the general team label, and a missing project name is filtered out together with its
 * slash.
 */
function ConnectionLines({ connection }: Pick<DevModeState, 'connection'>) {
  if (connection === 'unknown' || connection === 'asking') return <span>확인하는 중…</span>
  if (connection === 'failed') return <span>확인하지 못했습니다(수집처가 응답하지 않음).</span>
  const { project, linear, sondrelSlug } = connection
  return (
    <ul>
      <li>수집처 · {project.name ?? '이름 없는 프로젝트'}</li>
      <li>
        Linear ·{' '}
        {linear.connected ? (
          <>
            {[linear.teamName ?? '연결된 팀', linear.projectName].filter(Boolean).join(' / ')} —{' '}
            <b>{linear.autoExport ? '제보가 자동으로 나갑니다' : '자동 발송 꺼짐'}</b>
          </>
        ) : (
          '연결 없음'
        )}
      </li>
      <li>Sondrel · {sondrelSlug ? `${sondrelSlug} 가 처리` : '자동 처리 안 함'}</li>
    </ul>
  )
}

/** What could not be copied, to be copied by hand. */
export const RefusedText = ({ text, onClose }: { text: string; onClose(): void }) => (
  <div
    className="twk-panel twk-refused"
    role="dialog"
    aria-label="클립보드에 못 써서 대신 보여줍니다"
    data-twk-dev-fallback=""
  >
    <p>클립보드에 쓰지 못했습니다. 아래에서 직접 복사하세요.</p>
    <textarea className="twk-field" readOnly value={text} onFocus={({ target }) => target.select()} />
    <div className="twk-end">
      <button type="button" className="twk-button small" onClick={onClose}>
        닫기
      </button>
    </div>
  </div>
)
