"""What would come at another click in a live show than the speaker knows it, or not at all."""


def custom_shows(part):
    """The slides of one would come alone, under wrong numbers, and a black page behind them. The office ended at one that is gone."""
    for options in part.iter('p:showPr'):
        for show in options.findall('p:custShow'):
            options.remove(show)
            yield options
