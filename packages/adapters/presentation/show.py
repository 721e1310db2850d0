"""Runs the show of a deck, with its effects and films."""

import contextlib
import functools
import math
import threading
import time

import uno
import unohelper
from com.sun.star.animations import Event
from com.sun.star.animations.TransitionSubType import CROSSFADE
from com.sun.star.animations.TransitionType import FADE, MISCSHAPEWIPE, ZOOM
from com.sun.star.document import XDocumentEventListener
from com.sun.star.presentation import XSlideShowListener
from com.sun.star.presentation.EffectNodeType import MAIN_SEQUENCE

from backgrounds import keep_proportions
from deck import Deck
from films import begins_by_itself, has_films, has_films_or_songs, keep_times
from opening import load
from signs import keep_dots, may_have_signs
from steering import among_windows, end, office_version, values

LONGEST_ARRIVAL = 3
LONGEST_ANSWER = 0.5
QUICK = 0.3


def comes_at_click(node):
    """What follows by itself lies deeper, and begins, too, while the office hurries the part that it belongs to."""
    around = node.getParent()
    return around is not None and any((value.Name, value.Value) == ('node-type', MAIN_SEQUENCE) for value in around.UserData)


def waits_for_click(node):
    return isinstance(node.Begin, Event)


class Audience(unohelper.Base, XSlideShowListener):
    """Knows what whoever looks at the show has seen so far."""

    def __init__(self):
        self.is_there = False
        self.leaves_at = math.inf  # When the time of this slide is over.
        self.left = math.inf  # So many seconds of it, when the show was paused.
        self.has_picture = threading.Event()
        self.has_seen_all = False  # Of this slide: the next click leaves it.
        self.has_clicked = False  # Since this slide began.
        self.clicks = 0  # That have brought something of this slide. All of them are counted only in decks with films.
        self.has_begun = False  # Some part of this slide, since the last click if there was one.
        self.answer = threading.Event()  # To that click.
        self.clicked_at = 0

    def slideEnded(self, _):
        self.has_picture.clear()

    def slideTransitionStarted(self):
        self.has_picture.clear()
        self.has_seen_all = self.has_clicked = self.has_begun = False
        self.clicks = 0
        self.leaves_at = math.inf

    def slideAnimationsEnded(self):
        self.has_seen_all = True
        self.has_picture.set()
        self.answer.set()
        let_time_run()

    def beginEvent(self, node):
        self.has_picture.set()
        # Asking takes a while, and slides have hundreds of parts.
        if (playing or not self.clicks) and waits_for_click(node) and comes_at_click(node):
            self.clicks += 1
        if not self.has_begun and comes_at_click(node):
            self.has_begun = True
            self.answer.set()

    def ignore(self, *news):
        pass

    endEvent = repeat = paused = resumed = slideTransitionEnded = hyperLinkClicked = disposing = ignore


class ShowWatch(unohelper.Base, XDocumentEventListener):
    def documentEventOccured(self, event):
        if event.EventName == 'OnViewClosed':
            end()  # The show has been closed, and nothing else is wanted of this office.

    def disposing(self, event):
        pass


audience = Audience()
document = controller = None
chosen = []  # The numbers of the slides that belong to the show.
numbers = []  # Of all that can come, as the show counts them.
times = {}  # Seconds after which slides pass by themselves, by their numbers.
playing = set()  # The numbers of slides that may have films or songs.


@functools.cache  # Each look at a slide takes the office a while, and large decks have hundreds.
def pages():
    slides = document.DrawPages
    return [*map(slides.getByIndex, range(slides.Count))]


def choose_slides(last):
    """Hides what the speaker doesn't want in his show, and tells the numbers of the others as they follow each other."""
    show = document.Presentation
    if show.CustomShow:
        some = document.CustomPresentations.getByName(show.CustomShow)
        slides = [some.getByIndex(index) for index in range(some.Count)]
    else:
        first = document.DrawPages.getByName(show.FirstPage).Number if show.FirstPage else 1
        slides = pages()[first - 1 : last] or pages()
    shown = [slide.Number for slide in slides if slide.Visible] or [slide.Number for slide in slides]  # Without any the office would end.
    for number, page in enumerate(pages(), 1):
        if page.Visible != (number in shown):
            page.Visible = number in shown
    return shown


def open_deck(path):
    global document, chosen, numbers
    # Never hidden: starting the show of a hidden document kills the office. Decks without films are open sooner on a thread of their own.
    deck = Deck(path, office_version())
    document = among_windows(load, deck) if deck.may(has_films) else load(deck)
    keep_proportions(document, deck, is_live=True)
    if deck.slides:
        among_windows(keep_dots, deck.pages(document, may_have_signs))
    keep_times(pages(), deck.slides)
    show = document.Presentation
    chosen = choose_slides(deck.last_shown)
    if show.IsEndless:
        show.FirstPage = ''  # Each further round would begin with the first slide of the deck.
    # Only a show that begins with that one, or with one that is named, counts hidden ones, too.
    has_all = not show.CustomShow and (chosen[0] == 1 or bool(show.FirstPage))
    numbers = range(1, document.DrawPages.Count + 1) if has_all else chosen
    show.IsFullScreen = show.IsShowAll = True
    show.IsMouseVisible = False
    show.AllowAnimations = deck.has_moving_pictures or deck.may(begins_by_itself)  # All of them begin with their slide, or none.
    for page in pages():
        if page.TransitionType in (MISCSHAPEWIPE, ZOOM):  # The screen has no OpenGL, and nothing else draws these. Most files name a fade in their place.
            page.TransitionType, page.TransitionSubtype = FADE, CROSSFADE
    for page in pages() if show.IsEndless else []:
        if page.Change == 1:  # Nobody clicks where slides pass by themselves.
            for step in next(iter(page.AnimationNode), []):
                step.Begin = 0.0
    for page in [] if show.IsEndless else pages()[chosen[-1] - 1 :]:
        if page.Number == chosen[-1] or not page.Visible:
            page.Change = 0  # No slide passes by itself to the black page behind the last one.
    for page in [] if show.IsEndless else pages():
        if page.Change == 1:
            if not show.IsAutomatic:  # Otherwise the speaker turns all slides himself, whatever times these have.
                times[page.Number] = page.HighResDuration
            page.Change = 0  # Whoever goes back to a slide that the office lets pass finds nothing there of what clicks had brought.
    playing.update(page.Number for page in deck.pages(document, has_films_or_songs))
    document.addDocumentEventListener(ShowWatch())
    return {'slides': document.DrawPages.Count}


def begin():
    """Whoever listens only afterwards may miss the first picture, and then waits for it in vain."""
    document.Presentation.start()
    if begun := document.Presentation.getController():
        begun.addSlideShowListener(audience)
    return begun


def start():
    global controller
    first = pages()[chosen[0] - 1]
    transition = first.TransitionType
    first.TransitionType = 0  # Nobody looks yet, and it may take seconds.
    begun = among_windows(begin)
    while not ((controller := document.Presentation.getController()) and controller.isRunning()):
        time.sleep(0.005)
    if not begun:
        controller.addSlideShowListener(audience)
    audience.has_picture.wait(5)
    first.TransitionType = transition
    return state()


def state():
    index = controller.getCurrentSlideIndex()
    return {'slide': numbers[index] if index >= 0 else 0}


def settle(slide, limit):
    """The office answers before the show stands on another slide."""
    until = time.monotonic() + limit
    while controller.getCurrentSlideIndex() == slide and time.monotonic() < until:
        time.sleep(0.01)
    return state()


def turn_to(index):
    controller.gotoSlideIndex(index)
    # By itself the office draws it a little later, and meanwhile the slide before a transition that was broken off comes back.
    controller.getSlideShow().update(0.0)


def go(slide=None):
    slide = slide or chosen[0]
    # What the show leaves out can't come: the next one does.
    index = next((index for index, number in enumerate(numbers) if number >= slide), len(numbers) - 1)
    if slide in numbers:  # Those of a chosen show may stand in any order.
        index = numbers.index(slide)
    among_windows(turn_to, index)
    return state()


def show_at_once(index):
    page = document.DrawPages.getByIndex(numbers[index] - 1)
    transition = page.TransitionType
    page.TransitionType = 0
    turn_to(index)
    page.TransitionType = transition


def arrive():
    """The office forgets a click that comes while a slide is still on its way: that one gives up its transition."""
    index = controller.getCurrentSlideIndex()
    if index >= 0 and not audience.has_picture.is_set():
        show_at_once(index)


def click():
    is_quick = time.monotonic() - audience.clicked_at < QUICK
    among_windows(arrive)
    audience.has_picture.wait(LONGEST_ARRIVAL)

    def step():
        # The office tells from the same thread what has been seen, so nothing can come in between.
        leaves = audience.has_seen_all
        slide = controller.getCurrentSlideIndex()
        # A show without hidden slides names the number of its slides as the one behind the last.
        following = controller.getNextSlideIndex()
        has_next = 0 <= following < len(numbers)
        if not leaves or has_next or document.Presentation.IsEndless:
            audience.has_clicked = True
            if is_quick and leaves and has_next:
                show_at_once(following)  # Drawing a transition that nobody wants to see may take seconds.
            else:
                audience.has_begun = False
                audience.answer.clear()
                controller.gotoNextEffect()  # Otherwise a black page would follow.
            return slide, 1 if leaves else 0
        return slide, 0

    slide, limit = among_windows(step)
    # While the last part of a slide still comes in, the office only hurries it, and the click would be lost.
    if not limit and audience.answer.wait(LONGEST_ANSWER) and not audience.has_begun:
        slide, limit = among_windows(step)
    now = settle(slide, limit)
    audience.clicked_at = time.monotonic()
    return now


def has_film(number):
    page = pages()[number - 1]
    return number in playing and any(page.getByIndex(place).ShapeType.endswith('.MediaShape') for place in range(page.Count))


def clicks_in(index):
    """So many bring all that a slide has. Those on a film itself don't count: nobody can click there."""
    steps = next(iter(pages()[numbers[index] - 1].AnimationNode), [])
    return sum(waits_for_click(step) and comes_at_click(step) for step in steps)


@contextlib.contextmanager
def running():
    """In a paused show nothing would come."""
    is_paused = controller.isPaused()
    if is_paused:
        controller.resume()
    try:
        yield
    finally:
        if is_paused:
            controller.pause()


def draw():
    for _ in range(3):  # What begins in one round ends in a later one.
        controller.getSlideShow().update(0.0)


def show_with(index, clicks):
    """Beside a film the office itself would lose what the first click has brought."""
    show_at_once(index)
    if clicks == 0:
        return
    with running():
        for _ in range(2 * clicks):
            if audience.clicks < clicks:
                controller.gotoNextEffect()  # At times it only hurries what comes before.
                draw()


def drop_slide(page, target):
    """The office keeps a slide that still waits for its clicks for its next turn, and all that these are to bring would be there at once. Another page
    takes its place, and the slide that comes now is made ready."""
    slide = pages()[numbers[target] - 1]
    ready = uno.Any('[]any', (slide, slide.AnimationNode))
    controller.getSlideShow().displaySlide(page, document, None, values(SkipSlideTransition=True, Prefetch=ready))


def click_back():
    def step():
        index = controller.getCurrentSlideIndex()
        has_arrived = audience.has_picture.is_set()
        clicks = audience.clicks if has_arrived else 0
        target = index if clicks else next((place for place in reversed(range(index)) if numbers[place] in chosen), None)
        if target is None:
            return
        audience.has_seen_all = False
        if has_film(numbers[target]):
            with running():
                if not clicks:
                    drop_slide(pages()[numbers[target] - 1], target)
                    draw()
                show_with(target, clicks - 1 if clicks else clicks_in(target))
            return
        # Until a slide is there the office still counts the clicks of the one before, and would take those back here.
        if not has_arrived or not clicks and clicks_in(index):
            drop_slide(document.MasterPages.getByIndex(0), target)  # Nobody sees that one: it is never drawn.
        controller.gotoPreviousEffect()

    slide = controller.getCurrentSlideIndex()
    among_windows(step)
    settle(slide, 0.1)
    audience.has_picture.wait(LONGEST_ARRIVAL)
    if not has_film(numbers[controller.getCurrentSlideIndex()]):
        audience.has_clicked = True  # What its clicks had brought is there at once, and is to stay.
    return state()


def pass_on():
    if time.monotonic() >= audience.leaves_at:
        controller.gotoNextEffect()


def let_time_run(left=math.inf):
    """All that a slide has, unless less is left. The office's own clock would not stop when the last one has gone who sees it."""
    seconds = times.get(numbers[controller.getCurrentSlideIndex()]) if audience.is_there and audience.has_seen_all else None
    if seconds is None or controller.isPaused():
        audience.leaves_at, audience.left = math.inf, left
    else:
        seconds = min(seconds, left)
        audience.leaves_at = time.monotonic() + seconds
        threading.Timer(seconds, among_windows, [pass_on]).start()


def set_audience(present):
    """Each audience sees the slide from its beginning, unless somebody has clicked on since and wants it as it is."""

    def begin_anew():
        audience.is_there = present
        index = controller.getCurrentSlideIndex()
        if present and not audience.has_clicked:
            # Any other slide looks as it did at its beginning.
            if audience.has_begun or not audience.has_picture.is_set() or has_film(numbers[index]):
                show_with(index, audience.clicks)
        let_time_run()

    among_windows(begin_anew)
    return state()


def run(wanted):
    if wanted == controller.isPaused():
        left = audience.left if wanted else audience.leaves_at - time.monotonic()
        controller.resume() if wanted else controller.pause()
        let_time_run(left)
    return state()
