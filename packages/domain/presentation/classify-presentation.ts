import { PRESENTATION_ROUTES, type PresentationAnalysis } from '#contracts/presentation/presentation-analysis.ts'

/** What one slide holds that a still picture can't show. */
export interface SlideTraits {
  /** Names of telling elements, in small letters. */
  readonly elements: ReadonlySet<string>
  readonly isInteractive: boolean
  readonly isHidden: boolean
}

export interface PresentationContents {
  /** Names of all entries of the package. */
  readonly entries: readonly string[]
  readonly presentationXml: string
  /** Which entry of the package each slide is. */
  readonly relationsXml: string
  /** By the names of their entries. */
  readonly slides: ReadonlyMap<string, SlideTraits>
}

/** Most programs number them from 1 on. Others have a plain "slide.xml", or names of their own. */
const SLIDE = /^ppt\/slides\/[^/]+\.xml$/
const VIDEO_FILE = /\.(?:mp4|mov|m4v|webm|avi|wmv|mpe?g|3gp|mkv)$/i
const AUDIO_FILE = /\.(?:mp3|wav|m4a|aac|ogg|wma|aiff?|au|snd|midi?|flac)$/i

/** LibreOffice says of a slide without a transition how long it would take: a pair of tags with nothing between them. */
const NO_TRANSITION = /<(?:\w+:)?transition(?:\s+(?:spd|p14:dur)="\w*")+>\s*<\//gi
/** PowerPoint gives most slides a time line on which nothing happens. */
const NO_ANIMATION =
  /<(?:\w+:)?timing>\s*<(?:\w+:)?tnLst>\s*<(?:\w+:)?par>\s*<(?:\w+:)?cTn\b[^<>]*\/>\s*(?:<\/(?:\w+:)?(?:par|tnLst|timing)>\s*){3}/gi
const TELLING = /<(?:\w+:)?(timing|transition|video|videoFile|audio|audioFile|snd|media)\b/gi
// No tag reaches beyond the next one: a file made to be slow can't be.
const CLICK = /<(?:\w+:)?hlinkClick\b([^<>]*)>/gi
const CONDITION = /<(?:\w+:)?cond\b([^<>]*)>/gi
const ON_CLICK = /\bevt\s*=\s*["']onClick["']/i
const SHAPE = /<(?:\w+:)?spTgt\b/i
const HIDDEN = /<(?:\w+:)?sld\b[^<>]*\sshow\s*=\s*["'](?:0|false)["']/i
const SLIDE_PLACE = /<(?:\w+:)?sldId\b[^<>]*\s\w+:id\s*=\s*["']([^"'<>]*)["']/gi
const RELATION = /<(?:\w+:)?Relationship\b([^<>]*)>/gi
const SEQUENCE = /\bnodeType\s*=\s*["']interactiveSeq["']/i

export const isSlideEntry = (name: string): boolean => SLIDE.test(name)

export function readSlideTraits(xml: string): SlideTraits {
  const shown = xml.replace(NO_TRANSITION, '').replace(NO_ANIMATION, '')
  const elements = new Set(Array.from(shown.matchAll(TELLING), ([, name = '']) => name.toLowerCase()))
  const startsMedia = (attributes: string) => /\baction\s*=\s*["']ppaction:\/\/media["']/i.test(attributes)
  const hasLink = Array.from(xml.matchAll(CLICK), ([, attributes = '']) => attributes).some((each) => !startsMedia(each))
  const click = Array.from(xml.matchAll(CONDITION)).find(([, attributes = '']) => ON_CLICK.test(attributes))
  const isInteractive = hasLink || SEQUENCE.test(xml) || (click !== undefined && SHAPE.test(xml.slice(click.index)))
  return { elements, isInteractive, isHidden: HIDDEN.test(xml) }
}

function readSize(presentationXml: string): Pick<PresentationAnalysis, 'width' | 'height' | 'aspectRatio'> {
  const [tag = ''] = /<(?:\w+:)?sldSz\b[^<>]*>/i.exec(presentationXml) ?? []
  const length = (name: string) => Number(new RegExp(`\\b${name}\\s*=\\s*["'](\\d+)["']`).exec(tag)?.[1] ?? 0)
  const [width, height] = [length('cx'), length('cy')]
  return width > 0 && height > 0 ? { width, height, aspectRatio: width / height } : {}
}

/** Scripts that make decks out of others take slides off the list and leave their entries behind. */
const countSlides = ({ entries, presentationXml }: PresentationContents): number =>
  Array.from(presentationXml.matchAll(SLIDE_PLACE)).length || entries.filter(isSlideEntry).length

/** The numbers of hidden slides: the names of the entries don't tell in which order they are shown. */
function findHidden({ presentationXml, relationsXml, slides }: PresentationContents): number[] {
  const valueOf = (attributes: string, name: string) =>
    new RegExp(`\\s${name}\\s*=\\s*["']([^"']*)["']`).exec(attributes)?.[1] ?? ''
  const relations = Array.from(relationsXml.matchAll(RELATION), ([, attributes = '']) => attributes)
  const targets = new Map(relations.map((each) => [valueOf(each, 'Id'), valueOf(each, 'Target').replace(/^\/ppt\//, '')]))
  return Array.from(presentationXml.matchAll(SLIDE_PLACE)).flatMap(([, id = ''], index) =>
    slides.get(`ppt/${targets.get(id)}`)?.isHidden ? [index + 1] : [],
  )
}

/** Decides how a deck is shown: as still pictures where these lose nothing, else as a live show. */
export function classifyPresentation(contents: PresentationContents): PresentationAnalysis {
  const { entries, presentationXml } = contents
  const slides = [...contents.slides.values()]
  const mediaPaths = entries.filter((name) => name.startsWith('ppt/media/') && !name.endsWith('/'))
  const some = (...names: string[]) => slides.some(({ elements }) => names.some((name) => elements.has(name)))
  const hasVideo = mediaPaths.some((name) => VIDEO_FILE.test(name)) || some('video', 'videofile')
  const hasAudio =
    mediaPaths.some((name) => AUDIO_FILE.test(name)) || some('audio', 'audiofile', 'snd') || (!hasVideo && some('media'))
  const hasAnimations = some('timing')
  const hasTransitions = some('transition')
  const hasInteractiveActions = slides.some(({ isInteractive }) => isInteractive)
  const requiresReadOnly = /<(?:\w+:)?modifyVerifier\b/i.test(presentationXml)
  const findings: readonly (readonly [boolean, string])[] = [
    [hasVideo, 'видео'],
    [hasAudio, 'аудио'],
    [hasAnimations, 'анимации'],
    [hasTransitions, 'переходы'],
    [hasInteractiveActions, 'интерактивные переходы'],
    [requiresReadOnly, 'защита от изменения'],
  ]
  const reasons = findings.flatMap(([isTrue, reason]) => (isTrue ? [reason] : []))
  const hiddenSlides = findHidden(contents)
  return {
    slideCount: countSlides(contents),
    ...(hiddenSlides.length > 0 && { hiddenSlides }),
    mediaCount: mediaPaths.length,
    mediaPaths,
    hasVideo,
    hasAudio,
    hasAnimations,
    hasTransitions,
    hasInteractiveActions,
    requiresReadOnly,
    reasons,
    complexity: reasons.length > 0 ? 'complex' : 'simple',
    route: reasons.length > 0 ? PRESENTATION_ROUTES.live : PRESENTATION_ROUTES.still,
    ...readSize(presentationXml),
  }
}
