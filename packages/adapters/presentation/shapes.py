"""Shapes that the office would show otherwise, with pictures, arrows, formulas and diagrams."""

from copy import deepcopy
from xml.etree.ElementTree import Element

from elements import YES, find, parse, percent, to_xml
from sizes import FOOTERS

HAIR = 3600  # A tenth of a millimetre.


def grey_pictures(part):
    """Those with a gradient over them, like the wave of "Concourse": it stands for both."""
    for shape in part.iter('p:spPr'):
        picture, gradient = find(shape, 'a:blipFill'), find(shape, 'a:effectLst', 'a:fillOverlay')
        if None not in (picture, gradient):
            shape[list(shape).index(picture)] = gradient[0]
            find(shape, 'a:effectLst').remove(gradient)
            yield shape


def dark_pictures(part):
    """Those that fill shapes or slides and were washed out, like the wall of "Badge": black titles could not be read on them. Two colours do the same, and
    behind slides all is white."""
    for place in (*part.iter('p:spPr'), *part.iter('p:bgPr')):
        look = find(place, 'a:blipFill', 'a:blip', 'a:lum')
        if look is not None and (look.get('bright'), look.get('contrast')) == ('70000', '-70000'):
            if place.tag == 'p:bgPr':
                look.tag, look.attrib = 'a:alphaModFix', {'amt': '20000'}
            else:
                look.tag, look.attrib = 'a:duotone', {}
                look[:] = Element('a:srgbClr', val='CBCBCB'), Element('a:srgbClr', val='FFFFFF')
            yield place


def flat_areas(part):
    """The triangle of "Concourse" has no height on title slides. PowerPoint shows nothing of it, the office would draw a line."""
    for shape in part.iter('p:sp'):
        size = find(shape, 'p:spPr', 'a:xfrm', 'a:ext')
        if size is not None and '0' in size.attrib.values() and next(shape.iter('a:t'), None) is None:
            for colour in [child for child in find(shape, 'p:spPr') if child.tag in ('a:solidFill', 'a:gradFill')]:
                colour.tag, colour.attrib, colour[:] = 'a:noFill', {}, []
                yield shape


def flat_outlines(part):
    """A level line that somebody has bent says how wide its outline is, but not how high. PowerPoint then takes the height of the shape. The office would
    draw it beyond the slide."""
    for shape in part.iter('p:spPr'):
        size, outline = find(shape, 'a:xfrm', 'a:ext'), find(shape, 'a:custGeom', 'a:pathLst', 'a:path')
        if None not in (size, outline) and outline.get('w') and not outline.get('h'):
            outline.set('h', size.get('cy'))
            yield outline


def moved_lights(part):
    """Where a gradient begins may be told by sides that have passed each other, as in "Wisp". PowerPoint takes the first ones, the office would
    take what lies between."""
    for light in part.iter('a:fillToRect'):
        for near, far in 'lr', 'tb':
            start = percent(light.get(near, '0'))
            if start + percent(light.get(far, '0')) > 100:
                light.set(far, str(round((100 - start) * 1000)))
                yield light


def flat_backgrounds(part):
    """Of three colours of a design's background the office only shows the two that are farthest from each other: one like "Perspective", which gets
    light below, stayed dark. All are shades of one colour, so the first and the last tell most. Newer offices show all."""
    for styles in part.iter('a:bgFillStyleLst'):
        for light in [light for light in styles if find(light, 'a:lin') is not None and len(find(light, 'a:gsLst')) > 2]:
            del find(light, 'a:gsLst')[1:-1]
            yield light


def squeezed_pictures(part):
    """PowerPoint cuts them to the shapes that its designs have for them, and may take in a hair too much at one side. Then the office would
    squeeze the whole picture into the shape."""
    for cut in part.iter('a:srcRect'):
        for side in [side for side, place in cut.items() if -1 < percent(place) < 0]:
            del cut.attrib[side]
            yield cut
    for window in part.iter('a:fillRect'):
        reaches_beyond = any(place.startswith('-') for place in window.attrib.values())
        for side in [side for side, place in window.items() if reaches_beyond and 0 < percent(place) < 5]:
            del window.attrib[side]
            yield window


def clear_pictures(part):
    """Where a picture is clear one sees the colour of its frame, as behind most cells of a table from Excel. The office would leave that out: a shape
    below the picture has it. Below one that comes at a click it would be there too soon, and around one whose edges fade one would see a box."""
    moving = {target.get('spid') for target in part.iter('p:spTgt')}
    for shapes in [*part.iter('p:spTree'), *part.iter('p:grpSp')]:
        for picture in [picture for picture in shapes if picture.tag == 'p:pic']:
            look, name = find(picture, 'p:spPr'), find(picture, 'p:nvPicPr', 'p:cNvPr')
            has_colour = find(look, 'a:solidFill') is not None and find(look, 'a:effectLst', 'a:softEdge') is None
            if has_colour and name.get('id') not in moving:
                below = parse('<p:sp><p:nvSpPr><p:cNvPr id="0" name=""/><p:cNvSpPr/><p:nvPr/></p:nvSpPr><p:spPr/></p:sp>')
                below[1].extend(deepcopy(part) for part in look if part.tag in ('a:xfrm', 'a:prstGeom', 'a:solidFill'))
                shapes.insert(list(shapes).index(picture), below)
                yield picture


def solid_pictures(part):
    """Newer offices would print whole JPEGs that are nearly clear as nearly solid, so that nobody could read what stands on them, and pictures without their
    shadows. Both come right where a picture is a hair brighter."""
    for picture in part.iter('p:pic'):
        look, shadow = find(picture, 'p:blipFill', 'a:blip'), find(picture, 'p:spPr', 'a:effectLst', 'a:outerShdw')
        if look is not None and (shadow is not None or find(look, 'a:alphaModFix') is not None):
            if (light := find(look, 'a:lum')) is None:
                look.insert(0, light := Element('a:lum'))
            light.attrib.setdefault('bright', '1000')
            yield picture


def narrow(frame, shares):
    """Leaves out these shares of it at each side. Below nothing it gets wider there."""
    place, size = find(frame, 'a:off'), find(frame, 'a:ext')
    for start, length, near, far in ('x', 'cx', 'l', 'r'), ('y', 'cy', 't', 'b'):
        usual = int(size.get(length))
        place.set(start, str(round(int(place.get(start)) + shares[near] * usual)))
        size.set(length, str(round((1 - shares[near] - shares[far]) * usual)))


def stretched_pictures(part):
    """One that doesn't fill its frame would be stretched to it, unless that is a rectangle. It gets a smaller one."""
    for picture in part.iter('p:pic'):
        cut, look = find(picture, 'p:blipFill', 'a:srcRect'), find(picture, 'p:spPr')
        frame, form = find(look, 'a:xfrm'), find(look, 'a:prstGeom')
        is_plain = form is not None and form.get('prst') == 'rect'
        if None in (cut, frame) or frame.attrib or is_plain or not any(share.startswith('-') for share in cut.attrib.values()):
            continue
        missing = {side: percent(cut.get(side, '0')) for side in 'ltrb'}
        narrow(frame, {side: max(0, -missing[side]) / (100 - missing[side] - missing[other]) for side, other in zip('ltrb', 'rblt')})
        cut.attrib = {side: share for side, share in cut.items() if missing[side] > 0}
        yield picture


def unhidden_shapes(part):
    """Lines and tables that somebody has hidden, and films and songs, which would play. The office hides only plain shapes."""
    for kind in 'p:cxnSp', 'p:graphicFrame', 'p:pic':
        for shape in list(part.iter(kind)):
            name = find(shape[0], 'p:cNvPr')
            if name.get('hidden') in YES:
                shape.tag, shape[:] = 'p:sp', [parse('<p:nvSpPr><p:cNvSpPr/><p:nvPr/></p:nvSpPr>'), Element('p:spPr')]
                shape[0].insert(0, name)
                yield shape


def films_and_songs(part):
    """Their pictures, and what tells of them."""
    for picture in part.iter('p:pic'):
        names = find(picture, 'p:nvPicPr', 'p:nvPr')
        if names is not None and any(child.tag.endswith('File') for child in names):
            yield picture, names


def unhidden_songs(part):
    """PowerPoint hides the pictures of all that was spoken to slides, and speakers those of some songs. They go on playing beside the slide."""
    unseen = {target.get('spid') for song in part.iter('p:audio') if song[0].get('showWhenStopped') == '0' for target in song.iter('p:spTgt')}
    for picture, _ in films_and_songs(part):
        frame = find(picture, 'p:spPr', 'a:xfrm')
        if frame is not None and find(picture, 'p:nvPicPr', 'p:cNvPr').get('id') in unseen:
            find(frame, 'a:off').set('x', '-' + find(frame, 'a:ext').get('cx'))
            yield picture


def boxes_for_films(part):
    """Nothing plays in print, and films would stand upright and without their frames, songs on a dark box. Films without a picture keep their first one."""
    for picture, names in films_and_songs(part):
        look = find(picture, 'p:blipFill', 'a:blip')
        if look is not None and look.get('r:embed'):
            names[:] = [child for child in names if child.tag == 'p:ph']
            yield picture


def plain_films(part):
    """A live show would stand still for good as it leaves a film of which only a part is to be seen. It never turns or mirrors films, but those that
    are would stand beside their place."""
    for picture, _ in films_and_songs(part):
        for look in find(picture, 'p:blipFill', 'a:srcRect'), find(picture, 'p:spPr', 'a:xfrm'):
            if look is not None and look.attrib:
                look.attrib.clear()
                yield picture


def moving_arrows(part):
    """One that ties two shapes together would leave and meet them elsewhere, and one that is bent or curved go other ways, through what is
    written there. Shapes stay as they are drawn."""
    for arrow in list(part.iter('p:cxnSp')):
        ties, form = find(arrow, 'p:nvCxnSpPr', 'p:cNvCxnSpPr'), find(arrow, 'p:spPr', 'a:prstGeom')
        kind = '' if form is None else form.get('prst', '')
        # A level line would lean a little: thin ones would be paler at one end.
        if (ties is not None and len(ties)) or kind not in ('line', 'straightConnector1'):
            arrow.tag = 'p:sp'
            yield arrow


def narrow_arrows(part):
    """One that is bent round shapes below each other may be next to nothing wide, and says in shares of that how far it reaches out. The office would
    take it for a straight one."""
    for look in part.iter('p:spPr'):
        size, form = find(look, 'a:xfrm', 'a:ext'), find(look, 'a:prstGeom')
        if None in (size, form) or 'Connector' not in form.get('prst', ''):
            continue
        for length, names in ('cx', ('adj1', 'adj3')), ('cy', ('adj2',)):
            width, bends = int(size.get(length)), [bend for bend in form.iter('a:gd') if bend.get('name') in names]
            if 0 < width < HAIR and bends:
                size.set(length, str(HAIR))
                for bend in bends:
                    bend.set('fmla', f"val {int(bend.get('fmla').split()[1]) * width // HAIR}")
                yield look


def is_rectangle(outline):
    return all(len({point.get(side) for point in outline.iter('a:pt')}) == 2 for side in 'xy')


def cut_as_pictures(picture):
    """What fills a shape says how far it reaches beyond that, a picture says how much of itself is missing."""
    window = find(picture, 'a:stretch', 'a:fillRect')
    if window is not None and window.attrib:
        beyond = {side: max(0, -percent(window.get(side, '0'))) for side in 'ltrb'}
        missing = {side: beyond[side] / (100 + beyond[side] + beyond[other]) for side, other in zip('ltrb', 'rblt')}
        picture.insert(1, Element('a:srcRect', {side: str(round(share * 100_000)) for side, share in missing.items()}))
        window.attrib = {}


def upright_pictures(part):
    """What fills a turned shape, as all pictures of Canva do, also those that went through Google Slides, would not turn with it. Pictures do."""
    corners = ['a:moveTo', *['a:lnTo'] * 4, 'a:close']
    for shape in part.iter('p:sp'):
        names, look = find(shape, 'p:nvSpPr'), find(shape, 'p:spPr')
        frame, picture, outline = find(look, 'a:xfrm'), find(look, 'a:blipFill'), find(look, 'a:custGeom', 'a:pathLst', 'a:path')
        is_turned = None not in (frame, picture, outline) and frame.get('rot') and picture.get('rotWithShape', '1') in YES
        if is_turned and [step.tag for step in outline] == corners and is_rectangle(outline) and next(shape.iter('a:t'), None) is None:
            cut_as_pictures(picture)
            look[:] = [frame, Element('a:prstGeom', prst='rect'), *(part for part in look if part.tag == 'a:ln')]
            names.tag, find(names, 'p:cNvSpPr').tag, picture.tag = 'p:nvPicPr', 'p:cNvPicPr', 'p:blipFill'
            shape.tag, shape[:] = 'p:pic', [names, picture, look]
            yield shape


def show_whole_picture(look):
    """The picture of a text reaches beyond its frame where the text does, and would be cut there."""
    frame, window = find(look, 'a:xfrm'), find(look, 'a:blipFill', 'a:stretch', 'a:fillRect')
    if None in (frame, window) or frame.get('rot'):
        return
    narrow(frame, {side: percent(window.get(side, '0')) / 100 for side in 'ltrb'})
    window.attrib = {}


def missing_formulas(part):
    """PowerPoint's own picture of such a text follows it. The space that is written on it would get the bullet of a list."""
    for either in part.iter('mc:AlternateContent'):
        text, picture = find(either, 'mc:Choice'), find(either, 'mc:Fallback')
        if None not in (text, picture) and len(picture) and next(text.iter('a14:m'), None) is not None:
            either.remove(text)
            for look in picture.iter('p:spPr'):
                show_whole_picture(look)
            for space in picture.iter('a:p'):
                space.insert(0, parse('<a:pPr><a:buNone/></a:pPr>'))
            # Where paragraphs come one after another, the picture comes with the first one.
            pictures = {names.get('id') for names in picture.iter('p:cNvPr')}
            for target in part.iter('p:spTgt'):
                first = find(target, 'p:txEl', 'p:pRg')
                if target.get('spid') in pictures and first is not None and first.get('st') == '0':
                    target[:] = []
            yield either


def written_hints(part):
    """A place that was left empty would say "Click to add a title" on the wall, or be a box with the sign of a film. One for pictures says nothing
    where its text is empty, all others where that is a space."""
    for shape in part.iter('p:sp') if part.tag == 'p:sld' else ():
        place, text = find(shape, 'p:nvSpPr', 'p:nvPr', 'p:ph'), find(shape, 'p:txBody')
        if place is None or place.get('type') in FOOTERS or any(letters.text for letters in shape.iter() if letters.tag in ('a:t', 'm:t')):
            continue
        if place.get('type') in ('pic', 'chart', 'media', 'tbl'):
            place.set('type', 'pic')
            letters = '<a:p/>'
        else:
            letters = '<a:p><a:pPr><a:buNone/></a:pPr><a:r><a:t> </a:t></a:r></a:p>'
        shape[:] = [*(part for part in shape if part is not text), parse(f'<p:txBody><a:bodyPr/>{letters}</p:txBody>')]
        yield shape


def tilted_shapes(part):
    """Newer offices would tilt them in space, but not their texts: these left them, and colours came pale or black. They only turn, as in older ones.
    Blocks without a text stand as they should, unless one sees them from behind: there they would be black."""
    blocks = {view for shape in part.iter('p:sp') if next(shape.iter('a:t'), None) is None for view in shape.iter('a:camera')}
    for view in part.iter('a:camera'):
        turns = [turn for turn in view if (turn.get('lat'), turn.get('lon')) != ('0', '0')]
        is_seen_from_behind = any(5_400_000 < int(turn.get(side)) < 16_200_000 for turn in turns for side in ('lat', 'lon'))
        if (turns or view.get('prst') != 'orthographicFront') and (is_seen_from_behind or view not in blocks):
            view.set('prst', 'orthographicFront')
            for turn in turns:
                turn.attrib |= {'lat': '0', 'lon': '0'}
            yield view


def unwanted_shadows(part):
    """Those that were taken from a shape would come back from its style."""
    for space, kind in ('p', 'sp'), ('p', 'cxnSp'), ('p', 'pic'), ('dsp', 'sp'):
        for shape in part.iter(f'{space}:{kind}'):
            effects, style = find(shape, f'{space}:spPr', 'a:effectLst'), find(shape, f'{space}:style', 'a:effectRef')
            if None not in (effects, style) and len(effects) == 0 and style.get('idx') != '0':
                style.set('idx', '0')
                yield shape


def missing_shadows(part):
    """A group throws one as a whole. That of its lowest shape is the same where the others lie on it, otherwise each throws its own, but for texts, which
    stand on others. Those of hundreds, as of the lands of a map, would take seconds to draw."""
    for group in part.iter('p:grpSp'):
        whole = find(group, 'p:grpSpPr')
        effects = find(whole, 'a:effectLst')
        looks = [look for shape in group for look in shape if look.tag in ('p:spPr', 'p:grpSpPr')]
        if effects is not None and len(effects) > 0 and looks:
            whole.remove(effects)  # With soft edges or a glow all of the group would be missing.
            widest, lowest = find(whole, 'a:xfrm', 'a:chExt'), find(looks[0], 'a:xfrm', 'a:ext')
            is_covered = all(int(lowest.get(side)) > 0.8 * int(widest.get(side)) for side in ('cx', 'cy'))
            texts = [find(text, 'p:spPr') for text in group if find(text, 'p:spPr', 'a:noFill') is not None and next(text.iter('a:t'), None) is not None]
            each = [look for look in looks if look not in texts] if len([*group.iter('p:spPr')]) < 100 else []
            for look in looks[:1] if is_covered else each:
                if find(look, 'a:effectLst') is None:
                    look.append(effects)
                    yield look


def hundreds_of_dots(part):
    """Some designs have patterns of a colour that one can see through. The office would print each dot for itself, and a slide took seconds to draw.
    One shape has them all."""
    for group in part.iter('p:grpSp'):
        dots = [shape for shape in group if shape.tag == 'p:sp']
        if len(dots) < 100 or any(next(group.iter(kind), None) is not None for kind in ('a:t', 'a:hlinkClick', 'a:arcTo')):
            continue
        outlines = [find(dot, 'p:spPr', 'a:custGeom', 'a:pathLst', 'a:path') for dot in dots]
        frames = [find(dot, 'p:spPr', 'a:xfrm') for dot in dots]
        looks = {b''.join(to_xml(part) for part in find(dot, 'p:spPr') if part.tag not in ('a:xfrm', 'a:custGeom')) for dot in dots}
        if len(looks) > 1 or b'<a:alpha ' not in looks.pop() or any(frame.attrib for frame in frames):
            continue
        whole = find(group, 'p:grpSpPr', 'a:xfrm')
        largest = max(int(size) for frame in frames for size in find(frame, 'a:ext').attrib.values())
        # Lands of a map may have islands of another scale, and holes would be seen where they lie over each other.
        if 70 * largest > max(map(int, find(whole, 'a:chExt').attrib.values())) or any(len([*dot.iter('a:path')]) != 1 for dot in dots):
            continue
        numbers = []  # Nothing is moved before all of them are known.
        for side, size, length in ('x', 'cx', 'w'), ('y', 'cy', 'h'):
            start, end = find(whole, 'a:chOff').get(side), find(whole, 'a:chExt').get(size)
            for frame, outline in zip(frames, outlines):
                place, scale = int(find(frame, 'a:off').get(side)) - int(start), int(find(frame, 'a:ext').get(size)) / int(outline.get(length))
                numbers += [(point, side, str(round(place + int(point.get(side)) * scale))) for point in outline.iter('a:pt')]
            numbers += (find(frames[0], 'a:off'), side, start), (find(frames[0], 'a:ext'), size, end), (outlines[0], length, end)
        for element, name, number in numbers:
            element.set(name, number)
        outlines[0][:] = [step for outline in outlines for step in outline]
        for dot in dots[1:]:
            group.remove(dot)
        yield group


def shifted_texts(part):
    """PowerPoint has written where the text of each shape in a diagram stands. The office would shift it within its shape: in boxes with round corners
    words broke, and what a slice says stood in the middle of the whole circle. It gets a frame of its own."""
    for shapes in part.iter('dsp:spTree'):
        for place, shape in reversed(list(enumerate(shapes))):
            whole, frame = find(shape, 'dsp:spPr', 'a:xfrm'), find(shape, 'dsp:txXfrm')
            if None in (whole, frame) or frame.get('rot') is None and [part.attrib for part in frame] == [part.attrib for part in whole]:
                continue
            if (int(whole.get('rot', 0)) + int(frame.get('rot', 0))) % 21_600_000:
                continue  # It is turned with its shape.
            frame.tag, frame.attrib = 'a:xfrm', {}
            look = parse('<dsp:spPr><a:prstGeom prst="rect"/><a:noFill/><a:ln><a:noFill/></a:ln><a:effectLst/></dsp:spPr>')
            look.insert(0, frame)
            text = Element('dsp:sp', shape.attrib)
            text.extend(look if child.tag == 'dsp:spPr' else deepcopy(child) for child in shape if child is not frame)
            shape[:] = [child for child in shape if child.tag != 'dsp:txBody' and child is not frame]
            shapes.insert(place + 1, text)
            yield shape


def dyed_texts(part):
    """The office would write all that lies below a diagram in the colour of its texts, too. These have theirs from the drawing."""
    for colours in part.iter('dgm:txFillClrLst'):
        if len(colours):
            colours[:] = []
            yield colours


def keep_colours(diagram, name, package):
    """Texts in it that name no colour have that of their style. The office would write them as all others on the slide: white on a pale colour where
    that is dark, and black where all should be white."""
    model, looks = (parse(package.read(name.replace('drawing', part))) for part in ('data', 'colors'))
    styles = {point.get('modelId'): look.get('presStyleLbl') for point in model.iter('dgm:pt') for look in point if look.tag == 'dgm:prSet'}
    lists = {style.get('name'): find(style, 'dgm:txFillClrLst') for style in looks.iter('dgm:styleLbl')}
    is_changed = False
    for shape in diagram.iter('dsp:sp'):
        letters, colours = find(shape, 'dsp:style', 'a:fontRef'), lists.get(styles.get(shape.get('modelId')))
        if None not in (letters, colours) and not len(letters) and len(colours):
            letters.append(colours[0])
            is_changed = True
    return is_changed
