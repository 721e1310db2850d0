"""What begins and ends by itself: films, songs and the slides that wait for them."""

from deck import question

FILMS = 'a:videoFile', 'a:quickTimeFile'
SONGS = 'a:audioFile', 'a:wavAudioFile'


@question
def has_films(slide):
    return any(True for kind in FILMS for _ in slide.iter(kind))


@question
def has_films_or_songs(slide):
    return any(True for kind in FILMS + SONGS for _ in slide.iter(kind))


@question
def begins_by_itself(slide):
    """Whether a film or song has no turn among the effects."""

    def turns(part):
        return sum(command.get('cmd', '').startswith('playFrom(') for command in part.iter('p:cmd'))

    # Some wait for a click on a shape. Nobody can click there.
    waiting = sum(turns(part) for part in slide.iter('p:cTn') if part.get('nodeType') == 'interactiveSeq')
    return sum(1 for kind in FILMS + SONGS for _ in slide.iter(kind)) > turns(slide) - waiting


@question
def seconds(slide):
    """How long it stands, where it passes by itself."""
    time = next((passing.get('advTm', '') for passing in slide.iter('p:transition')), '')
    return int(time) / 1000 if time.isdecimal() else None


@question
def film_seconds(slide):
    lengths = [time.get('dur', '') for film in slide.iter('p:cmd') for time in film.iter('p:cTn')]
    return max((int(length) / 1000 for length in lengths if length.isdecimal()), default=0)


def keep_times(pages, slides):
    """The office forgets how long a slide stands that has no effect at its beginning, and would leave one whose film still plays."""
    for page, slide in zip(pages, slides):
        if slide[seconds] is not None and page.Change == 0:
            page.Change, page.HighResDuration = 1, slide[seconds]
        page.HighResDuration = max(page.HighResDuration, slide[film_seconds])
