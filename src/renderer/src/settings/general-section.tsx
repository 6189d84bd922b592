import { showWelcome } from '../first-run/welcome'
import { Button } from '../ui/button'
import { BlockTitle, PageTitle, Setting } from './rows'
import type { SectionProps } from './section'

export function GeneralSection({ saveWith }: SectionProps) {
  const showAgain = async () => {
    if (await saveWith(settings => ({ ...settings, hasCompletedOnboarding: false }))) showWelcome()
  }
  return (
    <>
      <PageTitle>General</PageTitle>
      <BlockTitle>Onboarding</BlockTitle>
      <Setting
        name="Show Welcome Screen"
        note="Display the setup guide on next launch"
        control={<Button onClick={showAgain}>Show Again</Button>}
      />
    </>
  )
}
