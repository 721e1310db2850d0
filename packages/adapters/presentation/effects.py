"""What would come at another click or in another way in a live show than the speaker knows it, or not at all."""

from elements import find


def clicks_in(part):
    return [clicks for effects in part.iter('p:cTn') if effects.get('nodeType') == 'mainSeq' for clicks in effects if clicks.tag == 'p:childTnLst']


def empty_clicks(part):
    """Whose shapes are gone, nothing comes at it, and whoever went back would never get past its slide."""
    shapes = {name.get('id') for name in part.iter() if name.tag.endswith(':cNvPr')}
    for clicks in clicks_in(part):
        for click in list(clicks):
            if not any(target.tag != 'p:spTgt' or target.get('spid') in shapes for targets in click.iter('p:tgtEl') for target in targets):
                clicks.remove(click)
                yield clicks


def changes_before_time(part):
    """What is to go or to turn pale at the next click would do so at once: pictures that follow each other never came, and new lines were hard to
    read."""
    for clicks in clicks_in(part):
        for click, following in zip(clicks, [*clicks[1:], None]):
            for changes in click.iter('p:subTnLst'):
                for change in [change for change in changes if next(change.iter('p:cTn')).get('masterRel') == 'nextClick']:
                    changes.remove(change)
                    if following is not None:
                        next(change.iter('p:cTn')).attrib = {'dur': '1', 'fill': 'hold'}
                        next(following.iter('p:childTnLst')).append(change)
                    yield change


def unnamed_objects(part):
    """Effects know formulas and tables of other programs by their frame, but the office by their picture: they stood there from the beginning, and
    the click for them did nothing."""
    for frame in part.iter('p:graphicFrame'):
        for names in [names for thing in frame.iter('p:oleObj') for names in thing.iter('p:cNvPr')]:
            names.set('id', find(frame, 'p:nvGraphicFramePr', 'p:cNvPr').get('id'))
            yield names


def drop_lost_show(options, shows):
    """The office would end where a deck is to show some of its slides, but no longer says which."""
    chosen = find(options, 'p:showPr')
    show = find(chosen, 'p:custShow')
    is_lost = show is not None and show.get('id') not in shows
    if is_lost:
        chosen.remove(show)
    return is_lost


def lost_clicks(part):
    """One that repeats until the next click would take that for itself, and nothing else came. Without its end it goes on until then, too."""
    for effect in part.iter('p:cTn'):
        end = find(effect, 'p:endCondLst')
        if end is not None and effect.get('presetClass') and any(event.get('evt') == 'onNext' for event in end):
            effect.remove(end)
            yield effect


def missing_changes(part):
    """Of the newer ways for a slide to come the office draws only a flash, and in most others it stood there at once. Files also name an older one."""
    for versions in part.iter('mc:AlternateContent'):
        newer, usual = (find(versions, version, 'p:transition', '*') for version in ('mc:Choice', 'mc:Fallback'))
        if None not in (newer, usual) and newer.tag.startswith(('p14:', 'p15:')) and newer.tag != 'p14:flash':
            newer.tag, newer.attrib = usual.tag, dict(usual.attrib)
            yield newer


def turned_changes(part):
    """The office would push slides to the right that are to go to the left."""
    for change in [change for kind in ('p:push', 'p:cover', 'p:pull') for change in part.iter(kind)]:
        way = change.get('dir', 'l')
        if way in 'lr':
            change.set('dir', 'r' if way == 'l' else 'l')
            yield change
