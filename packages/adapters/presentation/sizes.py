"""Keeps texts that were too long as small as PowerPoint has made them. The office has its own measure: lines break anew, or all is tiny."""

from copy import deepcopy
from xml.etree.ElementTree import Element

from elements import find, links_of, parse, percent
from tabs import ANY_ROOM, has_tabs, keep_tabs, room_in

TITLES = 'title', 'ctrTitle'
FOOTERS = 'dt', 'ftr', 'sldNum'
SPACES = {'a:spcAft': '0%', 'a:spcBef': '0%', 'a:lnSpc': '100%'}


def is_smaller(text):
    measure = find(text, 'a:bodyPr', 'a:normAutofit')
    return measure is not None and len(measure.attrib) > 0


def place_of(shape):
    """Where the design says how its text looks: whether that is a title, and its number."""
    place = find(shape, 'p:nvSpPr', 'p:nvPr', 'p:ph')
    return None if place is None else (place.get('type') in TITLES, place.get('idx', '0'))


def texts_in(design):
    """Those of a layout or master, by place. A master has a style for all titles, too, and one for all other places."""
    styles = {place_of(shape): find(shape, 'p:txBody') for shape in design.iter('p:sp')}
    return styles | {is_title: find(design, 'p:txStyles', kind) for is_title, kind in ((True, 'p:titleStyle'), (False, 'p:bodyStyle'))}


def design_of(package, part, kind):
    """The layout of a slide, or the master of a layout."""
    return next((target for target in links_of(package, part).values() if target.startswith(f'ppt/{kind}/')), '')


def first(found, usual):
    return next((one for one in found if one is not None), usual)


def write_out(text, styles):
    """What it has of its sizes from elsewhere. The closest style comes first."""
    own = find(text, 'a:lstStyle')
    if own is None:
        text.insert(1, own := Element('a:lstStyle'))
    for level in sorted({f"a:lvl{int(look.get('lvl', 0)) + 1}pPr" for look in text.iter('a:pPr')} | {'a:lvl1pPr'}):
        if (look := find(own, level)) is None:
            own.append(look := Element(level))
        if (letters := find(look, 'a:defRPr')) is None:
            look.append(letters := Element('a:defRPr'))
        looks = [look, *(find(style, level) for style in styles)]
        sizes = [style.get('sz') for style in (find(other, 'a:defRPr') for other in looks) if style is not None]
        letters.set('sz', first(sizes, '1800'))
        for kind, usual in SPACES.items():
            if find(look, kind) is None:
                space = first((find(other, kind) for other in looks), parse(f'<{kind}><a:spcPct val="{usual}"/></{kind}>'))
                look.insert(0, deepcopy(space))


def make_smaller(text, scale, closer):
    for look in text.iter():
        if look.get('sz') and scale < 100:
            # PowerPoint takes whole points.
            look.set('sz', str(int(int(look.get('sz')) * scale / 10_000 + 0.5) * 100))
        if look.tag == 'a:lnSpc' and (share := find(look, 'a:spcPct')) is not None:
            share.set('val', str(round(1000 * (percent(share.get('val')) - closer))))


def texts_behind(slide, package, texts):
    """Those of its layout, and of its master. The others are those of all layouts and masters, by name."""
    layout = design_of(package, slide, 'slideLayouts')
    master = design_of(package, layout, 'slideMasters') if layout else ''
    return texts.get(layout, {}), texts.get(master, {})


def designs_of(shape, layout, master):
    """The texts in its place there, the closest first."""
    place = place_of(shape)
    return [] if place is None else [layout.get(place), master.get((place[0], '0' if place[0] else '1'))]


def styles_of(shape, layout, master, usual):
    """All that say how its text looks, the closest first."""
    own = [find(text, 'a:lstStyle') for text in designs_of(shape, layout, master)]
    if own and find(shape, 'p:nvSpPr', 'p:nvPr', 'p:ph').get('type') in FOOTERS:
        return [own[0], usual]
    return [*own, master.get(place_of(shape)[0]), usual] if own else [usual]


def keep_sizes(slide, behind, usual, office_version):
    """Whether there were such texts, or tabs, which depend on the same styles: on those of the texts behind them, and the usual one of the deck."""
    shapes = [shape for shape in slide.iter('p:sp') if is_smaller(find(shape, 'p:txBody')) or has_tabs(find(shape, 'p:txBody'))]
    alone = [shape for tree in slide.iter('p:spTree') for shape in tree]  # Others may be larger than they say: their group has a scale.
    for shape in shapes:
        text = find(shape, 'p:txBody')
        styles = styles_of(shape, *behind, usual)
        keep_tabs(text, styles, office_version, room_in(shape) if shape in alone else ANY_ROOM)
        if is_smaller(text):
            measure = find(text, 'a:bodyPr', 'a:normAutofit')
            scale, closer = percent(measure.get('fontScale', '100%')), percent(measure.get('lnSpcReduction', '0%'))
            write_out(text, styles)
            measure.tag, measure.attrib = 'a:noAutofit', {}
            make_smaller(text, scale, closer)
    return len(shapes) > 0
