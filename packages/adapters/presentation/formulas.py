"""Formulas that come without a picture, as those of "pandoc": the office would show nothing of them."""

from copy import deepcopy
from xml.etree.ElementTree import Element

from elements import find, links_of

FAR = 91440  # In units of the deck: a tenth of an inch. Some pictures are a little wider than their formula, or higher.
HEIGHTS = {'m:sub': '-25000', 'm:lim': '-25000', 'm:sup': '30000', 'm:deg': '30000'}


def letters_in(formula, height='0'):
    """In one line, each with how high it stands, and with the signs that are drawn before, between and behind the parts."""
    is_within = height != '0'  # An exponent or index: letters stand no higher or lower than that.
    height = height if is_within else HEIGHTS.get(formula.tag, height)
    signs = {sign.tag: sign.get('m:val') for looks in formula if looks.tag.endswith('Pr') for sign in looks}
    before, between, behind = {
        'm:t': ((formula.text or '').replace('&', ''), '', ''),  # It only says what stands below each other.
        'm:d': (signs.get('m:begChr', '('), signs.get('m:sepChr', '|'), signs.get('m:endChr', ')')),
        'm:f': ('', '/', ''),
        'm:nary': (signs.get('m:chr', '∫'), '', ''),
        'm:rad': ('', '√(', ')'),
        'm:acc': ('', '', signs.get('m:chr', '\u0302')),
        'm:bar': ('', '', '\u0305' if signs.get('m:pos') == 'top' else '\u0332'),
        'm:func': ('', ' ', ''),
        'm:mr': ('', ', ', ''),
        **dict.fromkeys(('m:eqArr', 'm:m'), ('', '; ', '')),
    }.get(formula.tag, ('', '', ''))
    if formula.tag in ('m:num', 'm:den') and not ''.join(letters.text or '' for letters in formula.iter('m:t')).isalnum():
        before, behind = '()'
    if is_within and formula.tag in ('m:sub', 'm:sup') and next(formula.iter('m:t'), None) is not None:
        before = '^' if formula.tag == 'm:sup' else '_'
    yield before, height
    for number, part in enumerate(part for part in formula if not part.tag.endswith('Pr')):
        yield between if number else '', height
        yield from letters_in(part, height)
    yield behind, height


def is_elsewhere(either):
    """A slide that was pasted into another deck may have kept pictures of other formulas, in their places."""
    places = [next(version.iter('a:off'), None) for version in either]
    return None not in places and any(abs(int(places[0].get(way)) - int(places[-1].get(way))) > FAR for way in 'xy')


def forget_lost_pictures(slide, name, package):
    """Some decks no longer have PowerPoint's picture of a formula. Then its letters are shown as if there had never been one."""
    formulas = [either for either in slide.iter('mc:AlternateContent') if next(either.iter('a14:m'), None) is not None]
    links = links_of(package, name) if formulas else {}
    for either in formulas:
        if is_elsewhere(either) or any(links.get(picture.get('r:embed')) not in package.namelist() for picture in either.iter('a:blip')):
            either.remove(find(either, 'mc:Fallback'))


def unseen_formulas(part):
    """Their letters take their place. Newer offices would leave out all of a text that is for programs that know formulas."""
    for either in part.iter('mc:AlternateContent'):
        text = find(either, 'mc:Choice')
        if text is not None and next(text.iter('a14:m'), None) is not None:
            text.tag = 'mc:Fallback'
            either[:] = [text]
    for paragraph in part.iter('a:p'):
        for formula in [formula for formula in paragraph if formula.tag == 'a14:m']:
            look, runs = next(formula.iter('a:rPr'), Element('a:rPr')), []
            for text, height in letters_in(formula):
                if text:
                    runs.append(run := Element('a:r'))
                    run[:] = deepcopy(look), Element('a:t')
                    run[0].attrib |= {'baseline': height, 'i': '0'}  # These letters are slanted by themselves.
                    run[1].text = text
            place = list(paragraph).index(formula)
            paragraph[place : place + 1] = runs
            yield paragraph
