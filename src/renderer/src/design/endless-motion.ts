/** Beside a cursor that blinks and a clock that ticks, this makes ten pictures a second. */
const SHORTEST_STEP_MS = 120
/** Of what moves slowly, fewer pictures look the same. */
const STEPS = 10
/** After this, what moves may be in sight again. */
const LONGEST_STEP_MS = 1000

/** What moves for as long as it is there, and can be seen. */
const moving = new Set<Element>()
const sight = new IntersectionObserver(changes => {
  for (const { target, isIntersecting } of changes) {
    if (isIntersecting) moving.add(target)
    else moving.delete(target)
  }
  moveOn()
})
let timer: number | undefined
/** From here on, a picture that is drawn anyway takes the next step along. */
let halfway = 0

/**
 * A running animation has the browser draw sixty pictures a second for as long as it runs. So those without an end, such as
 * spinners, stand still by themselves and are moved on from here, all in one step.
 */
export function moveEndlessTogether(): void {
  document.addEventListener('animationstart', ({ target }) => {
    const animations = endlessOf(target as Element).filter(({ playState }) => playState === 'running')
    if (animations.length === 0) return
    for (const animation of animations) animation.pause()
    sight.observe(target as Element)
  })
  document.addEventListener('visibilitychange', moveOn)
}

/** Whoever is about to draw a picture says so: what moves then needs none of its own. */
export function moveWithPicture(): void {
  if (performance.now() > halfway) moveOn()
}

function moveOn(): void {
  clearTimeout(timer)
  let step = LONGEST_STEP_MS
  for (const element of moving) {
    const animations = endlessOf(element)
    if (animations.length === 0) {
      moving.delete(element)
      sight.unobserve(element)
    } else if (element.checkVisibility({ visibilityProperty: true })) {
      for (const animation of animations) {
        animation.currentTime = document.timeline.currentTime
        step = Math.min(step, Number(animation.effect!.getComputedTiming().duration) / STEPS)
      }
    }
  }
  step = Math.max(step, SHORTEST_STEP_MS)
  halfway = performance.now() + step / 2
  if (!document.hidden && moving.size > 0) timer = window.setTimeout(moveOn, step)
}

const endlessOf = (element: Element) =>
  element
    .getAnimations()
    .filter(({ effect }) => effect?.getComputedTiming().endTime === Number.POSITIVE_INFINITY)
